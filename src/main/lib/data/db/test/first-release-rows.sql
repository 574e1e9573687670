-- Rows for every table of the first two migrations, as the version that shipped with them wrote them.
INSERT INTO projects (id, name, path, created_at, updated_at) VALUES ('p', 'site', '/work/site', 1, 1);
INSERT INTO local_projects (id, name, icon, icon_color, identity_key, created_at, updated_at)
  VALUES ('l', 'Sales', 'folder', 'blue', $owner, 1, 1);
INSERT INTO chats (id, name, identity_key, ext, local_project_id, project_id, created_at, updated_at)
  VALUES ('c', 'Report', $owner, '{"taskStatus":"completed"}', 'l', 'p', 1, 1);
INSERT INTO sub_chats (id, chat_id, session_id, created_at, updated_at) VALUES ('s', 'c', 'e', 1, 1);
INSERT INTO messages (id, message_id, chat_id, sub_chat_id, sequence, role, created_at, updated_at, searchable_text, parts)
  VALUES ('1', 'q', 'c', 's', 0, 'user', 2, 2, 'budget', '[{"type":"text","text":"budget"}]'),
    ('2', 'a', 'c', 's', 1, 'assistant', 3, 3, replace(hex(zeroblob(20000)), '00', 'log ') || 'zanzibar', '[]');
INSERT INTO messages_fts (rowid, searchable_text) SELECT row_id, substr(searchable_text, 1, 64000) FROM messages;
UPDATE messages_fts_progress SET indexed_row_id = 2;
INSERT INTO messages_fts_outdated VALUES (1);
INSERT INTO session_drafts (sub_chat_id, chat_id, identity_key, session_namespace, window_storage_id, created_at, updated_at)
  VALUES ('ds', 'dc', $owner, 'standard', 'main', 1, 1);
INSERT INTO scheduled_tasks (id, name, identity_key, schedule, payload, created_at, updated_at)
  VALUES ('t', 'Daily', $owner, '{}', '{}', 1, 1);
INSERT INTO task_run_logs (id, task_id, run_at, status) VALUES ('r', 't', 1000, 'ok');
INSERT INTO app_settings VALUES ('__identityPreference:' || json_array($owner, 'modelLevel'), '"best"', 1);
INSERT INTO agent_turn_inputs (id, chat_id, sub_chat_id, message_id, content, state, position, source, created_at, updated_at)
  VALUES ('i', 'c', 's', 'n', '{}', 'queued', 0, 'desktop', 1, 1);
INSERT INTO identity_connector_heads VALUES ($owner, 1);
INSERT INTO identity_connector_preferences VALUES ($owner, 'order', x'01');
INSERT INTO identity_connector_records VALUES ($owner, 'k', 'diary', 1, 1, 0, x'02');
