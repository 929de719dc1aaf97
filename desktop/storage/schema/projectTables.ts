/**
 * A project and what belongs to it. Ids and ISO 8601 times are text, flags are 0 or 1, `_json` columns hold JSON text,
 * digests are SHA-256 in lower-case hexadecimal digits, and paths of files are relative to the project's folder.
 */

const projects = `
CREATE TABLE projects (
  id TEXT PRIMARY KEY,
  schema_version INTEGER NOT NULL,
  name TEXT NOT NULL,
  workflow_type TEXT NOT NULL,
  status TEXT NOT NULL,
  status_revision INTEGER NOT NULL,
  session_id TEXT,
  project_path TEXT NOT NULL,
  canvas_format TEXT NOT NULL,
  language TEXT NOT NULL,
  page_count INTEGER NOT NULL,
  model_provider TEXT,
  model_id TEXT,
  daz_urezid_version TEXT NOT NULL,
  template_json TEXT,
  latest_export_id TEXT,
  failure_json TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL,
  archived_at TEXT,
  deleted_at TEXT
);
CREATE INDEX idx_projects_updated_at ON projects (updated_at DESC);`

/**
 * A source that drops out keeps its row: LocalStandardSourcePersistence changes `status`,
 * `enabled`, `is_primary` and `updated_at` and leaves the rest. A query for usable sources
 * therefore has to test `enabled`. The table itself doesn't hold a project to one primary source.
 */
const sources = `
CREATE TABLE sources (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  name TEXT NOT NULL,
  original_path TEXT NOT NULL,
  project_path TEXT NOT NULL,
  type TEXT NOT NULL,
  size INTEGER NOT NULL,
  status TEXT NOT NULL,
  enabled INTEGER NOT NULL,
  is_primary INTEGER NOT NULL,
  closed_corpus INTEGER NOT NULL,
  summary TEXT,
  conversion_path TEXT,
  failure_code TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);`

/** `page_index` counts from 1. A slide's `quality_status` is that of the project's last check, until the slide is edited. */
const slides = `
CREATE TABLE slides (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  page_key TEXT NOT NULL,
  page_index INTEGER NOT NULL,
  page_type TEXT,
  title TEXT,
  purpose TEXT,
  status TEXT NOT NULL,
  svg_source_path TEXT,
  preview_path TEXT,
  thumbnail_path TEXT,
  is_locked INTEGER NOT NULL,
  has_unsaved_changes INTEGER NOT NULL,
  quality_status TEXT,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);`

/**
 * `slide_id` may be null and, unlike the one in `slide_revisions`, has no REFERENCES clause, so
 * the database accepts a resource whose slide doesn't exist. A join to `slides` must expect to
 * find none.
 */
const resources = `
CREATE TABLE resources (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  slide_id TEXT,
  type TEXT NOT NULL,
  name TEXT NOT NULL,
  path TEXT NOT NULL,
  source_type TEXT,
  source_url TEXT,
  license TEXT,
  prompt TEXT,
  query TEXT,
  status TEXT NOT NULL,
  width INTEGER,
  height INTEGER,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);`

/**
 * Versions count within a project: p and q can both have a version 1, but p can't have two.
 * `projects.latest_export_id` points back here without a foreign key, so the database doesn't
 * check that the export exists.
 */
const exports = `
CREATE TABLE exports (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  version INTEGER NOT NULL,
  pptx_path TEXT NOT NULL,
  preview_path TEXT,
  report_path TEXT,
  page_count INTEGER NOT NULL,
  file_size INTEGER NOT NULL,
  status TEXT NOT NULL,
  warnings_json TEXT NOT NULL,
  source_digest TEXT NOT NULL,
  daz_urezid_version TEXT NOT NULL,
  created_at TEXT NOT NULL,
  UNIQUE (project_id, version)
);`

/**
 * `payload_json` is required, so an event with nothing to add still needs JSON text such as `{}`.
 * What an event is about stands in that payload, for instance the `sourceId` of an imported
 * source, and no foreign key guards it.
 */
const projectEvents = `
CREATE TABLE project_events (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  session_id TEXT,
  event_type TEXT NOT NULL,
  stage TEXT,
  status TEXT,
  payload_json TEXT NOT NULL,
  created_at TEXT NOT NULL
);`

/**
 * `user_result_json` and `confirmed_at` may be null, so a row can hold a recommendation before the
 * user has answered it. Unlike `outline_pages`, the table has no UNIQUE rule on `revision`, so the
 * database accepts the same number twice.
 */
const confirmations = `
CREATE TABLE confirmations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  type TEXT NOT NULL,
  revision INTEGER NOT NULL,
  status TEXT NOT NULL,
  recommendation_json TEXT NOT NULL,
  user_result_json TEXT,
  created_at TEXT NOT NULL,
  confirmed_at TEXT
);`

/**
 * Page 3 may stand in revision 1 and again in revision 2, but not twice in revision 2. SQLite
 * checks this after each row, so an update that moves page 1 to 2 fails while the old page 2 is
 * still there; renumbering needs free numbers in between.
 */
export const OUTLINE_TABLES = `
CREATE TABLE outline_pages (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  revision INTEGER NOT NULL,
  page_index INTEGER NOT NULL,
  page_type TEXT NOT NULL,
  title TEXT NOT NULL,
  purpose TEXT NOT NULL,
  is_locked INTEGER NOT NULL,
  updated_at TEXT NOT NULL,
  UNIQUE (project_id, revision, page_index)
);`

/**
 * Versions count for each slide, so slides s and t of one project can both have version 1. Both
 * sides of a change are required, path and digest alike, while `instruction` may be null. Where
 * foreign keys are enforced, a slide with revisions can't be deleted before them.
 */
const slideRevisions = `
CREATE TABLE slide_revisions (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  slide_id TEXT NOT NULL REFERENCES slides (id),
  source TEXT NOT NULL,
  project_revision INTEGER NOT NULL,
  version INTEGER NOT NULL,
  before_path TEXT NOT NULL,
  after_path TEXT NOT NULL,
  before_digest TEXT NOT NULL,
  after_digest TEXT NOT NULL,
  instruction TEXT,
  created_at TEXT NOT NULL,
  UNIQUE (project_id, slide_id, version)
);`

/** Each row permits one AI edit of one slide and is deleted when it is used. */
export const AI_EDIT_TABLES = `
CREATE TABLE ai_slide_edit_authorizations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  session_id TEXT NOT NULL,
  slide_id TEXT NOT NULL REFERENCES slides (id),
  project_revision INTEGER NOT NULL,
  source_digest TEXT NOT NULL,
  instruction TEXT NOT NULL,
  expires_at TEXT NOT NULL
);`

/** An issue names its page by all of `slide_id`, `page_index` and `page_key`, or belongs to the whole deck. */
export const QUALITY_TABLES = `
CREATE TABLE quality_runs (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects (id),
  project_revision INTEGER NOT NULL,
  status TEXT NOT NULL,
  checked_pages INTEGER NOT NULL,
  error_count INTEGER NOT NULL,
  warning_count INTEGER NOT NULL,
  report_path TEXT,
  source_digest TEXT,
  created_at TEXT NOT NULL
);
CREATE INDEX idx_quality_runs_project_created ON quality_runs (project_id, created_at DESC, id DESC);
CREATE TABLE quality_issues (
  id TEXT PRIMARY KEY,
  run_id TEXT NOT NULL REFERENCES quality_runs (id),
  project_id TEXT NOT NULL REFERENCES projects (id),
  slide_id TEXT REFERENCES slides (id),
  page_index INTEGER,
  page_key TEXT,
  file TEXT,
  severity TEXT NOT NULL,
  scope TEXT,
  message TEXT NOT NULL,
  resolution TEXT NOT NULL,
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL
);
CREATE INDEX idx_quality_issues_run_filter ON quality_issues (run_id, severity, resolution, id);`

/**
 * Each part ends with a semicolon, so the joined text runs as one script. Tables come after those
 * they refer to. The exported parts are already included, and no statement says IF NOT EXISTS, so
 * running one of them again after this script fails.
 */
export const PROJECT_SCHEMA = [
  projects,
  sources,
  slides,
  resources,
  exports,
  projectEvents,
  confirmations,
  OUTLINE_TABLES,
  slideRevisions,
  AI_EDIT_TABLES,
  QUALITY_TABLES,
].join("\n")
