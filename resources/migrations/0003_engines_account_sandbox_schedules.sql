CREATE TABLE `local_artifact_index_active_builds` (
	`scope_key` text PRIMARY KEY NOT NULL,
	`build_id` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `local_artifact_index_files` (
	`scope_key` text NOT NULL,
	`build_id` text NOT NULL,
	`resource_id` text NOT NULL,
	`canonical_path` text NOT NULL,
	`name` text NOT NULL,
	`search_name` text NOT NULL,
	`extension` text NOT NULL,
	`category` text NOT NULL,
	`mime_type` text NOT NULL,
	`size` integer NOT NULL,
	`updated_at` integer NOT NULL,
	`content_revision` text NOT NULL,
	`available` integer NOT NULL,
	PRIMARY KEY(`scope_key`, `build_id`, `resource_id`)
);
--> statement-breakpoint
CREATE INDEX `local_artifact_index_files_updated` ON `local_artifact_index_files` (`scope_key`,`build_id`,`updated_at`,`resource_id`);--> statement-breakpoint
CREATE TABLE `local_artifact_index_sources` (
	`scope_key` text NOT NULL,
	`build_id` text NOT NULL,
	`resource_id` text NOT NULL,
	`sub_chat_id` text NOT NULL,
	`file_path` text NOT NULL,
	PRIMARY KEY(`scope_key`, `build_id`, `resource_id`, `sub_chat_id`, `file_path`)
);
--> statement-breakpoint
CREATE INDEX `local_artifact_index_sources_session` ON `local_artifact_index_sources` (`sub_chat_id`,`build_id`);--> statement-breakpoint
CREATE TABLE `local_artifact_resources` (
	`id` text PRIMARY KEY NOT NULL,
	`scope_key` text NOT NULL,
	`path_key` text NOT NULL,
	`created_at` integer NOT NULL,
	`last_accessed_at` integer,
	`favorited_at` integer
);
--> statement-breakpoint
CREATE UNIQUE INDEX `local_artifact_resources_path` ON `local_artifact_resources` (`scope_key`,`path_key`);--> statement-breakpoint
CREATE TABLE `prompt_suggestion_states` (
	`sub_chat_id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`identity_key` text NOT NULL,
	`main_epoch` text NOT NULL,
	`input_revision` integer NOT NULL,
	`canonical_source_turn_id` text,
	`job_id` text,
	`status` text NOT NULL,
	`active_id` text,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `prompt_suggestions` (
	`id` text PRIMARY KEY NOT NULL,
	`sub_chat_id` text NOT NULL,
	`chat_id` text NOT NULL,
	`identity_key` text NOT NULL,
	`main_epoch` text NOT NULL,
	`input_revision` integer NOT NULL,
	`job_id` text NOT NULL,
	`canonical_source_turn_id` text NOT NULL,
	`source_input_id` text NOT NULL,
	`parent_product_session_id` text NOT NULL,
	`parent_billing_turn_id` text NOT NULL,
	`text` text NOT NULL,
	`created_at` integer NOT NULL,
	`owner_continuity_key` text,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `prompt_suggestions_source` ON `prompt_suggestions` (`sub_chat_id`,`identity_key`,`canonical_source_turn_id`);--> statement-breakpoint
CREATE TABLE `cron_tracking_facts` (
	`client_instance_id` text NOT NULL,
	`key` text NOT NULL,
	`value` text NOT NULL,
	`written_at` integer NOT NULL,
	PRIMARY KEY(`client_instance_id`, `key`)
);
--> statement-breakpoint
CREATE TABLE `scheduled_task_admissions` (
	`id` text PRIMARY KEY NOT NULL,
	`task_id` text NOT NULL,
	`scheduled_at` integer NOT NULL,
	`state` text NOT NULL,
	`operation_version` integer DEFAULT 0 NOT NULL,
	`protocol_version` integer DEFAULT 2 NOT NULL,
	`local_initial` integer DEFAULT false NOT NULL,
	`account_id` text,
	`environment_key` text,
	`occurrence_id` text,
	`execute_at` integer,
	`execute_at_raw` text,
	`expires_at` integer,
	`expires_at_raw` text,
	`clock_offset_ms` integer,
	`next_poll_at` integer,
	`next_retry_at` integer,
	`retry_count` integer DEFAULT 0 NOT NULL,
	`request_started_at` integer,
	`request_id` text,
	`last_http_status` integer,
	`last_error_code` text,
	`fallback_eligible` integer DEFAULT false NOT NULL,
	`waiting_previous` integer DEFAULT false NOT NULL,
	`reserve_at` integer,
	`fallback_at` integer,
	`projected_at` integer,
	`started_at` integer,
	`request_body` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	FOREIGN KEY (`task_id`) REFERENCES `scheduled_tasks`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `scheduled_task_admissions_occurrence` ON `scheduled_task_admissions` (`task_id`,`scheduled_at`);--> statement-breakpoint
CREATE INDEX `scheduled_task_admissions_state` ON `scheduled_task_admissions` (`state`,`projected_at`);--> statement-breakpoint
CREATE TABLE `scheduled_task_materializations` (
	`task_id` text PRIMARY KEY NOT NULL,
	`schedule` text NOT NULL,
	`materialized_through_at` integer NOT NULL,
	FOREIGN KEY (`task_id`) REFERENCES `scheduled_tasks`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `media_generation_tasks` (
	`id` text PRIMARY KEY NOT NULL,
	`sub_chat_id` text NOT NULL,
	`upstream_task_id` text,
	`session_id` text NOT NULL,
	`turn_id` text NOT NULL,
	`tool_call_id` text NOT NULL,
	`route` text NOT NULL,
	`media_type` text NOT NULL,
	`model` text NOT NULL,
	`output_name` text,
	`artifact_purpose` text,
	`output_settings` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `media_generation_tasks_sub_chat` ON `media_generation_tasks` (`sub_chat_id`);--> statement-breakpoint
ALTER TABLE `task_run_logs` ADD `trigger` text;--> statement-breakpoint
ALTER TABLE `task_run_logs` ADD `model` text;--> statement-breakpoint
ALTER TABLE `task_run_logs` ADD `missed_count` integer;--> statement-breakpoint
CREATE INDEX `scheduled_tasks_next_run` ON `scheduled_tasks` (`identity_key`,`next_run_at`);