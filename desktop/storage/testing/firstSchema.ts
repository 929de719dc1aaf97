/** The tables of schema version 1, the oldest that still opens. */
export const FIRST_SCHEMA = `
CREATE TABLE projects (
  id TEXT PRIMARY KEY, schema_version INTEGER NOT NULL, name TEXT NOT NULL, workflow_type TEXT NOT NULL,
  status TEXT NOT NULL, status_revision INTEGER NOT NULL, session_id TEXT, project_path TEXT NOT NULL,
  canvas_format TEXT NOT NULL, language TEXT NOT NULL, page_count INTEGER NOT NULL, model_provider TEXT,
  model_id TEXT, daz_urezid_version TEXT NOT NULL, latest_export_id TEXT, failure_json TEXT,
  created_at TEXT NOT NULL, updated_at TEXT NOT NULL, archived_at TEXT, deleted_at TEXT
);
CREATE INDEX idx_projects_updated_at ON projects (updated_at DESC);
CREATE TABLE sources (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), name TEXT NOT NULL,
  original_path TEXT NOT NULL, project_path TEXT NOT NULL, type TEXT NOT NULL, size INTEGER NOT NULL,
  status TEXT NOT NULL, enabled INTEGER NOT NULL, is_primary INTEGER NOT NULL, closed_corpus INTEGER NOT NULL,
  summary TEXT, conversion_path TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE TABLE slides (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), page_key TEXT NOT NULL,
  page_index INTEGER NOT NULL, page_type TEXT, title TEXT, purpose TEXT, status TEXT NOT NULL,
  svg_source_path TEXT, preview_path TEXT, thumbnail_path TEXT, is_locked INTEGER NOT NULL,
  has_unsaved_changes INTEGER NOT NULL, quality_status TEXT, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE TABLE resources (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), slide_id TEXT, type TEXT NOT NULL,
  name TEXT NOT NULL, path TEXT NOT NULL, source_type TEXT, source_url TEXT, license TEXT, prompt TEXT,
  query TEXT, status TEXT NOT NULL, width INTEGER, height INTEGER, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
);
CREATE TABLE exports (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), version INTEGER NOT NULL,
  pptx_path TEXT NOT NULL, preview_path TEXT, report_path TEXT, page_count INTEGER NOT NULL,
  file_size INTEGER NOT NULL, status TEXT NOT NULL, warnings_json TEXT NOT NULL, created_at TEXT NOT NULL,
  UNIQUE (project_id, version)
);
CREATE TABLE project_events (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), session_id TEXT, event_type TEXT NOT NULL,
  stage TEXT, status TEXT, payload_json TEXT NOT NULL, created_at TEXT NOT NULL
);
CREATE TABLE confirmations (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), type TEXT NOT NULL,
  revision INTEGER NOT NULL, status TEXT NOT NULL, recommendation_json TEXT NOT NULL, user_result_json TEXT,
  created_at TEXT NOT NULL, confirmed_at TEXT
);
CREATE TABLE slide_revisions (
  id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects (id), slide_id TEXT NOT NULL REFERENCES slides (id),
  source TEXT NOT NULL, before_path TEXT NOT NULL, after_path TEXT NOT NULL, instruction TEXT, created_at TEXT NOT NULL
);
PRAGMA user_version = 1;`
