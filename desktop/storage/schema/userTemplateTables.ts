/**
 * The user's own templates and the drafts that become them. The JSON column holds the whole record, the others what the
 * database searches and guards. At most one draft is being worked on in the whole database.
 */
export const USER_TEMPLATE_SCHEMA = `
CREATE TABLE user_templates (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL COLLATE NOCASE UNIQUE,
  kind TEXT NOT NULL,
  status TEXT NOT NULL,
  content_digest TEXT NOT NULL,
  runtime_version TEXT NOT NULL,
  template_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_user_templates_kind_name ON user_templates (kind, name, id);
CREATE TABLE user_template_drafts (
  id TEXT PRIMARY KEY,
  template_id TEXT REFERENCES user_templates (id) ON DELETE SET NULL,
  operation TEXT NOT NULL,
  status TEXT NOT NULL,
  draft_json TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_user_template_drafts_updated ON user_template_drafts (updated_at DESC, id);
CREATE UNIQUE INDEX idx_user_template_drafts_single_running ON user_template_drafts ((1))
  WHERE status NOT IN ('PAUSED', 'FAILED', 'WAITING_PUBLICATION');`
