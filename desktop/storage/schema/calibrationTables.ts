/**
 * Calibration, in which a generated deck is checked, edited and confirmed before its export: numbered versions of the
 * pages, drafts of single pages, proposals of the agent, evidence of checks, accepted warnings and confirmations. In the
 * last three, `current` marks the rows that still count.
 */
export const CALIBRATION_SCHEMA = `
CREATE TABLE calibration_versions (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  sequence INTEGER NOT NULL,
  source TEXT NOT NULL,
  base_version_id TEXT REFERENCES calibration_versions (id),
  intent TEXT,
  manifest_digest TEXT NOT NULL,
  is_current INTEGER NOT NULL,
  created_at TEXT NOT NULL,
  UNIQUE (project_id, sequence)
);
CREATE UNIQUE INDEX idx_calibration_versions_current ON calibration_versions (project_id) WHERE is_current = 1;
CREATE UNIQUE INDEX idx_calibration_versions_baseline ON calibration_versions (project_id) WHERE source = 'BASELINE';
CREATE TABLE calibration_version_slides (
  version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  slide_id TEXT NOT NULL REFERENCES slides (id),
  page_index INTEGER NOT NULL,
  content_digest TEXT NOT NULL,
  PRIMARY KEY (version_id, slide_id),
  UNIQUE (version_id, page_index)
);
CREATE TABLE calibration_drafts (
  project_id TEXT NOT NULL REFERENCES projects (id),
  slide_id TEXT NOT NULL REFERENCES slides (id),
  base_version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  base_digest TEXT NOT NULL,
  draft_digest TEXT NOT NULL,
  draft_path TEXT NOT NULL,
  status TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  PRIMARY KEY (project_id, slide_id)
);
CREATE TABLE calibration_proposals (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  base_version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  scope_json TEXT NOT NULL,
  risk TEXT NOT NULL,
  status TEXT NOT NULL,
  instruction TEXT NOT NULL,
  summary TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE TABLE calibration_proposal_pages (
  proposal_id TEXT NOT NULL REFERENCES calibration_proposals (id),
  slide_id TEXT NOT NULL REFERENCES slides (id),
  status TEXT NOT NULL,
  before_digest TEXT NOT NULL,
  after_digest TEXT,
  summary TEXT,
  failure_code TEXT,
  PRIMARY KEY (proposal_id, slide_id)
);
CREATE TABLE check_evidence (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  calibration_version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  quality_run_id TEXT REFERENCES quality_runs (id),
  scope_json TEXT NOT NULL,
  category TEXT NOT NULL,
  result TEXT NOT NULL,
  error_count INTEGER NOT NULL,
  warning_count INTEGER NOT NULL,
  current INTEGER NOT NULL,
  checked_at TEXT NOT NULL
);
CREATE INDEX idx_check_evidence_version ON check_evidence (project_id, calibration_version_id);
CREATE TABLE warning_acceptances (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  calibration_version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  evidence_id TEXT NOT NULL REFERENCES check_evidence (id),
  issue_id TEXT NOT NULL,
  rule_id TEXT NOT NULL,
  slide_id TEXT REFERENCES slides (id),
  reason TEXT NOT NULL,
  note TEXT,
  current INTEGER NOT NULL,
  accepted_at TEXT NOT NULL
);
CREATE TABLE delivery_confirmations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  calibration_version_id TEXT NOT NULL REFERENCES calibration_versions (id),
  evidence_id TEXT NOT NULL REFERENCES check_evidence (id),
  current INTEGER NOT NULL,
  confirmed_at TEXT NOT NULL
);
CREATE TABLE export_calibration_links (
  export_id TEXT PRIMARY KEY REFERENCES exports (id),
  calibration_version_id TEXT REFERENCES calibration_versions (id),
  evidence_id TEXT REFERENCES check_evidence (id),
  confirmation_id TEXT REFERENCES delivery_confirmations (id),
  legacy_snapshot INTEGER NOT NULL
);`
