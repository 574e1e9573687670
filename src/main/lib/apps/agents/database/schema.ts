/**
 * The turns of conversations that applications open beside the user's. Those of an application lie in its own database,
 * and those of the user's tasks in the database of the host.
 */
export const DESK_TURNS_SCHEMA_SQL = `
  CREATE TABLE desk_turns (
    id TEXT PRIMARY KEY NOT NULL,
    session_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    sub_chat_id TEXT NOT NULL,
    ordinal INTEGER NOT NULL,
    status TEXT NOT NULL,
    input_id TEXT,
    runtime_epoch TEXT NOT NULL,
    lifecycle TEXT NOT NULL,
    assistant_message_ids TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (session_id, ordinal)
  );
  CREATE INDEX desk_turns_input_idx ON desk_turns (input_id);
  CREATE TABLE desk_turn_events (
    turn_id TEXT NOT NULL REFERENCES desk_turns (id) ON DELETE CASCADE,
    sequence INTEGER NOT NULL,
    type TEXT NOT NULL,
    reference TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (turn_id, sequence)
  ) WITHOUT ROWID;
  CREATE TABLE desk_input_admissions (
    input_id TEXT PRIMARY KEY NOT NULL,
    session_id TEXT NOT NULL,
    sub_chat_id TEXT NOT NULL,
    client_request_id TEXT NOT NULL,
    entrypoint TEXT NOT NULL,
    admission_json TEXT NOT NULL,
    input_json TEXT NOT NULL,
    submission_status TEXT NOT NULL,
    UNIQUE (sub_chat_id, entrypoint, client_request_id)
  );
  CREATE TABLE session_reminder_slots (
    session_id TEXT NOT NULL,
    app_id TEXT NOT NULL,
    slot_key TEXT NOT NULL,
    revision INTEGER NOT NULL,
    removed INTEGER NOT NULL,
    content TEXT,
    PRIMARY KEY (session_id, app_id, slot_key)
  ) WITHOUT ROWID;
`;

/** What each application's database holds. Times are ISO texts in sessions and milliseconds everywhere else. */
export const CREATE_SCHEMA_SQL = `
  CREATE TABLE app_agent_metadata (app_id TEXT PRIMARY KEY NOT NULL);

  CREATE TABLE agents (
    app_id TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    version TEXT NOT NULL,
    spec_digest TEXT NOT NULL,
    spec_json TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (agent_id, version)
  );
  CREATE TABLE agent_roles (
    role TEXT PRIMARY KEY NOT NULL,
    app_id TEXT NOT NULL,
    installation_id TEXT NOT NULL,
    package_operation_id TEXT NOT NULL,
    agent_id TEXT NOT NULL,
    agent_version TEXT NOT NULL,
    agent_spec_digest TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  );

  CREATE TABLE agent_sessions (
    id TEXT PRIMARY KEY NOT NULL,
    kind TEXT NOT NULL,
    agent_id TEXT,
    agent_version TEXT,
    agent_spec_digest TEXT,
    project_id TEXT,
    status TEXT NOT NULL,
    state_json TEXT NOT NULL,
    revision INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    parent_chat_id TEXT
  );
  CREATE INDEX agent_sessions_order_idx ON agent_sessions (created_at DESC, id DESC);
  CREATE TABLE agent_session_native_bindings (
    session_id TEXT PRIMARY KEY NOT NULL REFERENCES agent_sessions (id) ON DELETE CASCADE,
    installation_id TEXT NOT NULL,
    chat_id TEXT NOT NULL,
    sub_chat_id TEXT NOT NULL,
    contribution_id TEXT NOT NULL,
    view_id TEXT,
    creation_status TEXT NOT NULL
      CHECK (creation_status IN ('prepared', 'uncertain', 'accepted', 'deleted'))
  );
  CREATE INDEX agent_session_native_bindings_chat_idx
    ON agent_session_native_bindings (chat_id, sub_chat_id);
  CREATE TABLE agent_session_creation_requests (
    client_request_id TEXT PRIMARY KEY NOT NULL,
    request_digest TEXT NOT NULL,
    installation_id TEXT NOT NULL,
    session_id TEXT NOT NULL,
    result_json TEXT NOT NULL
  );
  CREATE TABLE agent_session_definitions (
    session_id TEXT PRIMARY KEY NOT NULL REFERENCES agent_sessions (id) ON DELETE CASCADE,
    snapshot_json TEXT NOT NULL
  );
  CREATE TABLE agent_session_management (
    session_id TEXT PRIMARY KEY NOT NULL REFERENCES agent_sessions (id) ON DELETE CASCADE,
    title TEXT,
    read_activity_version TEXT,
    summary_json TEXT,
    pin_position INTEGER,
    pinned_at TEXT,
    archived_at TEXT,
    revision INTEGER NOT NULL DEFAULT 0
  );

  CREATE TABLE agent_responses (
    id TEXT PRIMARY KEY NOT NULL,
    app_id TEXT NOT NULL,
    scope_kind TEXT NOT NULL,
    resource_scope_key TEXT NOT NULL,
    runtime_instance_id TEXT NOT NULL,
    principal_type TEXT NOT NULL,
    principal_id TEXT NOT NULL,
    agent_id TEXT,
    app_session_id TEXT NOT NULL,
    owner_cwd TEXT NOT NULL,
    status TEXT NOT NULL,
    latest_sequence_number INTEGER NOT NULL,
    response_json TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    completed_at INTEGER,
    updated_at INTEGER NOT NULL,
    chat_id TEXT,
    sub_chat_id TEXT
  );
  CREATE INDEX agent_responses_scope_idx ON agent_responses (resource_scope_key);
  CREATE INDEX agent_responses_session_idx
    ON agent_responses (app_session_id, created_at DESC, id DESC);
  CREATE TABLE agent_response_events (
    response_id TEXT NOT NULL REFERENCES agent_responses (id) ON DELETE CASCADE,
    sequence_number INTEGER NOT NULL,
    source_event_id TEXT,
    event_json TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    PRIMARY KEY (response_id, sequence_number)
  ) WITHOUT ROWID;
  CREATE TABLE agent_response_answers (
    response_id TEXT NOT NULL REFERENCES agent_responses (id) ON DELETE CASCADE,
    client_response_id TEXT NOT NULL,
    interaction_id TEXT NOT NULL,
    answer_digest TEXT NOT NULL,
    PRIMARY KEY (response_id, client_response_id)
  ) WITHOUT ROWID;
  CREATE TABLE agent_session_admissions (
    idempotency_key TEXT PRIMARY KEY NOT NULL,
    scope_key TEXT NOT NULL,
    response_id TEXT NOT NULL REFERENCES agent_responses (id) ON DELETE CASCADE,
    request_digest TEXT NOT NULL
  );
  CREATE INDEX agent_session_admissions_scope_idx ON agent_session_admissions (scope_key);
  CREATE TABLE agent_session_inputs (
    input_id TEXT PRIMARY KEY NOT NULL,
    scope_key TEXT NOT NULL,
    client_request_id TEXT NOT NULL,
    status TEXT NOT NULL,
    response_id TEXT,
    created_at TEXT NOT NULL,
    record_json TEXT NOT NULL,
    UNIQUE (scope_key, client_request_id)
  );
  CREATE INDEX agent_session_inputs_order_idx
    ON agent_session_inputs (scope_key, created_at, input_id);

  CREATE TABLE app_projects (
    id TEXT PRIMARY KEY NOT NULL,
    app_id TEXT NOT NULL,
    root_path TEXT,
    additional_directories_json TEXT NOT NULL,
    created_at TEXT NOT NULL
  );

  ${DESK_TURNS_SCHEMA_SQL}
`;

/** Keeps the queues of sessions that the user has paused, until the user resumes them. */
export const QUEUE_PAUSES_SCHEMA_SQL = `
  CREATE TABLE agent_queue_pauses (
    session_id TEXT PRIMARY KEY NOT NULL,
    reason TEXT NOT NULL
  ) WITHOUT ROWID;
`;

/** Records who has copied which conversation, so that a repeated request gives the first copy. */
export const RESPONSE_FORKS_SCHEMA_SQL = `
  CREATE TABLE agent_response_forks (
    client_request_id TEXT PRIMARY KEY NOT NULL,
    request_digest TEXT NOT NULL,
    installation_id TEXT NOT NULL,
    source_session_id TEXT NOT NULL,
    source_response_id TEXT NOT NULL,
    target_session_id TEXT NOT NULL,
    target_kind TEXT NOT NULL,
    target_chat_id TEXT NOT NULL,
    target_sub_chat_id TEXT NOT NULL,
    stage TEXT NOT NULL CHECK (
      stage IN (
        'preparing', 'transcript_prepared', 'native_committed', 'published', 'failed', 'uncertain'
      )
    ),
    snapshot_json TEXT NOT NULL,
    transcript_json TEXT,
    result_json TEXT,
    created_at TEXT NOT NULL
  );
  CREATE INDEX agent_response_forks_target_idx ON agent_response_forks (target_session_id);
  CREATE INDEX agent_response_forks_execution_idx
    ON agent_response_forks (target_chat_id, target_sub_chat_id);
`;
