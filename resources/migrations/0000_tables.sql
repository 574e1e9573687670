CREATE TABLE `chats` (
	`id` text PRIMARY KEY NOT NULL,
	`name` text,
	`chat_type` text DEFAULT 'task' NOT NULL,
	`session_namespace` text DEFAULT 'standard' NOT NULL,
	`identity_key` text,
	`ext` text,
	`version` integer DEFAULT 0 NOT NULL,
	`local_project_id` text,
	`project_id` text,
	`source_chat_id` text,
	`worktree_path` text,
	`output_directory` text,
	`additional_directories` text,
	`source` text,
	`wecom_account_id` text,
	`wecom_user_id` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	`last_round_started_at` integer DEFAULT 0 NOT NULL,
	`archived_at` integer,
	`deleted_at` integer,
	FOREIGN KEY (`local_project_id`) REFERENCES `local_projects`(`id`) ON UPDATE no action ON DELETE no action,
	FOREIGN KEY (`project_id`) REFERENCES `projects`(`id`) ON UPDATE no action ON DELETE no action
);
--> statement-breakpoint
CREATE INDEX `chats_owner` ON `chats` (`identity_key`,`session_namespace`);--> statement-breakpoint
CREATE INDEX `chats_active` ON `chats` (`identity_key`,`session_namespace`,`last_round_started_at`,`id`) WHERE archived_at IS NULL AND deleted_at IS NULL;--> statement-breakpoint
CREATE INDEX `chats_project` ON `chats` (`project_id`);--> statement-breakpoint
CREATE INDEX `chats_local_project` ON `chats` (`local_project_id`,`last_round_started_at`);--> statement-breakpoint
CREATE TABLE `sub_chats` (
	`id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`name` text,
	`session_id` text,
	`mode` text DEFAULT 'agent' NOT NULL,
	`model_level` text,
	`stream_id` text,
	`messages` text DEFAULT '[]' NOT NULL,
	`message_feedbacks` text,
	`ext` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	FOREIGN KEY (`chat_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `sub_chats_chat` ON `sub_chats` (`chat_id`,`updated_at`);--> statement-breakpoint
CREATE TABLE `session_drafts` (
	`sub_chat_id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`identity_key` text NOT NULL,
	`session_namespace` text NOT NULL,
	`window_storage_id` text NOT NULL,
	`status` text DEFAULT 'draft' NOT NULL,
	`submission_id` text,
	`request_hash` text,
	`retired_submission_ids` text DEFAULT '[]' NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `session_drafts_chat_id_unique` ON `session_drafts` (`chat_id`);--> statement-breakpoint
CREATE INDEX `session_drafts_owner` ON `session_drafts` (`identity_key`,`status`);--> statement-breakpoint
CREATE TABLE `messages` (
	`row_id` integer PRIMARY KEY NOT NULL,
	`id` text NOT NULL,
	`message_id` text NOT NULL,
	`chat_id` text NOT NULL,
	`sub_chat_id` text NOT NULL,
	`sequence` integer NOT NULL,
	`role` text NOT NULL,
	`search_status` text DEFAULT 'ready' NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	`metadata` text,
	`searchable_text` text,
	`parts` text NOT NULL,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `messages_sub_chat_sequence` ON `messages` (`sub_chat_id`,`sequence`);--> statement-breakpoint
CREATE UNIQUE INDEX `messages_sub_chat_message` ON `messages` (`sub_chat_id`,`message_id`);--> statement-breakpoint
CREATE TABLE `local_projects` (
	`id` text PRIMARY KEY NOT NULL,
	`name` text NOT NULL,
	`icon` text NOT NULL,
	`icon_color` text NOT NULL,
	`root_paths` text DEFAULT '[]' NOT NULL,
	`session_namespace` text DEFAULT 'standard' NOT NULL,
	`identity_key` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	`deleted_at` integer
);
--> statement-breakpoint
CREATE INDEX `local_projects_owner` ON `local_projects` (`identity_key`,`session_namespace`,`created_at`);--> statement-breakpoint
CREATE TABLE `projects` (
	`id` text PRIMARY KEY NOT NULL,
	`name` text NOT NULL,
	`path` text NOT NULL,
	`git_remote_url` text,
	`git_provider` text,
	`git_owner` text,
	`git_repo` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `projects_path_unique` ON `projects` (`path`);--> statement-breakpoint
CREATE TABLE `scheduled_tasks` (
	`id` text PRIMARY KEY NOT NULL,
	`name` text NOT NULL,
	`description` text DEFAULT '' NOT NULL,
	`identity_key` text,
	`session_namespace` text DEFAULT 'standard' NOT NULL,
	`schedule` text NOT NULL,
	`payload` text NOT NULL,
	`enabled` integer DEFAULT true NOT NULL,
	`delete_after_run` integer,
	`missed_run_policy` text DEFAULT 'prompt' NOT NULL,
	`next_run_at` integer,
	`task_revision` integer DEFAULT 0 NOT NULL,
	`active_run_id` text,
	`running_at` integer,
	`project_id` text,
	`local_project_id` text,
	`source_chat_id` text,
	`source_sub_chat_id` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	`deleted_at` integer
);
--> statement-breakpoint
CREATE INDEX `scheduled_tasks_owner` ON `scheduled_tasks` (`identity_key`,`session_namespace`);--> statement-breakpoint
CREATE TABLE `task_run_logs` (
	`id` text PRIMARY KEY NOT NULL,
	`task_id` text NOT NULL,
	`chat_id` text,
	`sub_chat_id` text,
	`scheduled_at` integer,
	`run_at` integer NOT NULL,
	`duration_ms` integer,
	`status` text NOT NULL,
	`error` text,
	FOREIGN KEY (`task_id`) REFERENCES `scheduled_tasks`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `task_run_logs_task` ON `task_run_logs` (`task_id`,`run_at`);--> statement-breakpoint
CREATE INDEX `task_run_logs_chat` ON `task_run_logs` (`chat_id`);--> statement-breakpoint
CREATE TABLE `app_settings` (
	`key` text PRIMARY KEY NOT NULL,
	`value` text NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE TABLE `agent_turn_inputs` (
	`id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`sub_chat_id` text NOT NULL,
	`message_id` text NOT NULL,
	`content` text NOT NULL,
	`state` text NOT NULL,
	`version` integer DEFAULT 1 NOT NULL,
	`position` integer NOT NULL,
	`source` text NOT NULL,
	`delivery_policy` text DEFAULT 'session-default' NOT NULL,
	`target_turn_id` text,
	`steer_origin` text,
	`accepted_sequence` integer,
	`handed_off_at` integer,
	`target_turn_completed_at` integer,
	`blocked_by_pause` integer DEFAULT false NOT NULL,
	`error_code` text,
	`error_message` text,
	`prompt_preview` text DEFAULT '' NOT NULL,
	`attachment_count` integer DEFAULT 0 NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `agent_turn_inputs_queue` ON `agent_turn_inputs` (`sub_chat_id`,`state`,`position`,`created_at`);--> statement-breakpoint
CREATE TABLE `identity_connector_heads` (
	`identity_key` text PRIMARY KEY NOT NULL,
	`revision` integer NOT NULL
);
--> statement-breakpoint
CREATE TABLE `identity_connector_preferences` (
	`identity_key` text NOT NULL,
	`key` text NOT NULL,
	`encrypted_value` blob NOT NULL,
	PRIMARY KEY(`identity_key`, `key`)
);
--> statement-breakpoint
CREATE TABLE `identity_connector_records` (
	`identity_key` text NOT NULL,
	`connector_id` text NOT NULL,
	`name_key` text NOT NULL,
	`enabled` integer NOT NULL,
	`config_revision` integer NOT NULL,
	`position` integer NOT NULL,
	`encrypted_definition` blob NOT NULL,
	PRIMARY KEY(`identity_key`, `connector_id`)
);
--> statement-breakpoint
CREATE UNIQUE INDEX `identity_connector_names` ON `identity_connector_records` (`identity_key`,`name_key`);