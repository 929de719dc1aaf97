/** The durable runs of the workflows. A project has at most one that hasn't ended. */
export const WORKFLOW_SCHEMA = `
CREATE TABLE workflow_runs (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  route_id TEXT NOT NULL,
  route_version INTEGER NOT NULL,
  status TEXT NOT NULL,
  current_step_key TEXT,
  resume_step_key TEXT,
  cancel_requested_at TEXT,
  last_progress_at TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  completed_at TEXT
);
CREATE UNIQUE INDEX idx_workflow_runs_active_project ON workflow_runs (project_id)
  WHERE status NOT IN ('COMPLETED', 'CANCELLED', 'FAILED_FATAL');
CREATE INDEX idx_workflow_runs_project_updated ON workflow_runs (project_id, updated_at DESC);
CREATE TABLE workflow_steps (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES workflow_runs (id),
  step_key TEXT NOT NULL,
  step_type TEXT NOT NULL,
  step_version INTEGER NOT NULL,
  ordinal INTEGER NOT NULL,
  status TEXT NOT NULL,
  attempt INTEGER NOT NULL,
  input_digest TEXT NOT NULL,
  output_digest TEXT,
  progress_json TEXT NOT NULL,
  lease_owner TEXT,
  lease_expires_at TEXT,
  started_at TEXT,
  heartbeat_at TEXT,
  next_retry_at TEXT,
  failure_code TEXT,
  failure_class TEXT,
  resume_action TEXT,
  failure_message TEXT,
  completed_at TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (run_id, step_key)
);
CREATE INDEX idx_workflow_steps_status_retry ON workflow_steps (status, next_retry_at);`
