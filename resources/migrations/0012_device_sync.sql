CREATE TABLE `desktop_metadata_v2_metadata_cache` (
	`scope_key` text NOT NULL,
	`upload_id` text NOT NULL,
	`payload` text NOT NULL,
	PRIMARY KEY(`scope_key`, `upload_id`)
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_capture_state` (
	`id` integer PRIMARY KEY NOT NULL,
	`enabled` integer NOT NULL
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_entity_mapping` (
	`mapping_id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`scope_key` text NOT NULL,
	`entity_type` text NOT NULL,
	`local_entity_id` text NOT NULL,
	`upload_entity_id` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `desktop_metadata_v2_entity_local` ON `desktop_metadata_v2_entity_mapping` (`scope_key`,`entity_type`,`local_entity_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `desktop_metadata_v2_entity_upload` ON `desktop_metadata_v2_entity_mapping` (`scope_key`,`entity_type`,`upload_entity_id`);--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_project_creation` (
	`intent_id` text NOT NULL,
	`scope_key` text NOT NULL,
	`name` text NOT NULL,
	`status` text NOT NULL,
	`project_id` text,
	PRIMARY KEY(`scope_key`, `name`)
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_scheduler_context` (
	`mapping_id` integer PRIMARY KEY NOT NULL,
	`task_id` text NOT NULL,
	FOREIGN KEY (`mapping_id`) REFERENCES `desktop_metadata_v2_entity_mapping`(`mapping_id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_scheduler_mapping` (
	`scope_key` text NOT NULL,
	`entity_type` text NOT NULL,
	`upload_entity_id` text NOT NULL,
	PRIMARY KEY(`scope_key`, `entity_type`, `upload_entity_id`)
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sidebar_order` (
	`scope_key` text PRIMARY KEY NOT NULL,
	`revision` integer NOT NULL,
	`agreed_order` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_batch` (
	`batch_id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`scope_key` text NOT NULL,
	`status` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_bootstrap` (
	`scope_key` text PRIMARY KEY NOT NULL,
	`user_id` text NOT NULL,
	`org_id` text,
	`identity_key` text NOT NULL,
	`device_id` text NOT NULL,
	`source_instance_id` text NOT NULL,
	`namespace` text NOT NULL,
	`isolated` integer NOT NULL,
	`status` text NOT NULL,
	`project_cursor` text DEFAULT '' NOT NULL,
	`session_cursor` text DEFAULT '' NOT NULL,
	`audit_cursor` text,
	`ownership_revision` integer DEFAULT 0 NOT NULL,
	`reconciled_ownership_revision` integer DEFAULT 0 NOT NULL,
	`target_watermark` integer,
	`completed_at` integer,
	`initialization_error` text
);
--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_issue` (
	`issue_id` text PRIMARY KEY NOT NULL,
	`scope_key` text NOT NULL,
	`entity_type` text NOT NULL,
	`local_entity_id` text NOT NULL,
	`error_code` text NOT NULL,
	`next_attempt_at` integer NOT NULL,
	`status` text NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `desktop_metadata_v2_issue_entity` ON `desktop_metadata_v2_sync_issue` (`scope_key`,`entity_type`,`local_entity_id`);--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_object` (
	`mapping_id` integer PRIMARY KEY NOT NULL,
	`local_revision` integer NOT NULL,
	`content_revision` integer NOT NULL,
	`confirmed_revision` integer DEFAULT 0 NOT NULL,
	`directory_revision` integer DEFAULT 0 NOT NULL,
	`initialization_target_revision` integer,
	`server_ahead_ms` integer,
	`last_report_ms` integer NOT NULL,
	`snapshot` text NOT NULL,
	FOREIGN KEY (`mapping_id`) REFERENCES `desktop_metadata_v2_entity_mapping`(`mapping_id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `desktop_metadata_v2_object_open` ON `desktop_metadata_v2_sync_object` (`mapping_id`) WHERE local_revision > confirmed_revision;--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_sync_operation` (
	`operation_id` text PRIMARY KEY NOT NULL,
	`scope_key` text NOT NULL,
	`mapping_id` integer NOT NULL,
	`revision` integer NOT NULL,
	`snapshot` text NOT NULL,
	`report_ms` integer NOT NULL,
	`status` text NOT NULL,
	`request_payload` text,
	`batch_id` integer,
	`attempts` integer DEFAULT 0 NOT NULL,
	`next_attempt_at` integer DEFAULT 0 NOT NULL,
	`error_code` text,
	`replacement_safe` integer DEFAULT false NOT NULL,
	FOREIGN KEY (`mapping_id`) REFERENCES `desktop_metadata_v2_entity_mapping`(`mapping_id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `desktop_metadata_v2_operation_revision` ON `desktop_metadata_v2_sync_operation` (`mapping_id`,`revision`);--> statement-breakpoint
CREATE INDEX `desktop_metadata_v2_operation_due` ON `desktop_metadata_v2_sync_operation` (`scope_key`,`status`,`next_attempt_at`);--> statement-breakpoint
CREATE INDEX `desktop_metadata_v2_operation_batch` ON `desktop_metadata_v2_sync_operation` (`batch_id`);--> statement-breakpoint
CREATE TABLE `desktop_metadata_v2_metadata_uncertainty` (
	`scope_key` text NOT NULL,
	`upload_id` text NOT NULL,
	`state` text,
	PRIMARY KEY(`scope_key`, `upload_id`)
);
--> statement-breakpoint
CREATE TABLE `remote_control_sessions` (
	`sub_chat_id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`cwd` text NOT NULL,
	`remote_session_id` text NOT NULL,
	`last_broker_event_seq` integer,
	`last_synced_seq` integer DEFAULT -1 NOT NULL,
	`last_published_msg_id` text,
	`import_id` text,
	`import_mode` text,
	`import_status` text,
	`import_error` text,
	`import_lock_expires_at` integer,
	`updated_at` integer NOT NULL,
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `remote_control_sessions_remote` ON `remote_control_sessions` (`remote_session_id`);--> statement-breakpoint
CREATE TABLE `session_event_streams` (
	`session_id` text PRIMARY KEY NOT NULL,
	`runtime_id` text NOT NULL,
	`event_stream_id` text NOT NULL,
	`high_watermark_seq` integer DEFAULT 0 NOT NULL,
	`backfill_state` text,
	`backfill_cursor_message_id` text,
	`last_rotation_reason` text,
	`rotated_at` integer,
	FOREIGN KEY (`session_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE TABLE `session_events` (
	`id` integer PRIMARY KEY AUTOINCREMENT NOT NULL,
	`session_id` text NOT NULL,
	`event_stream_id` text NOT NULL,
	`runtime_id` text NOT NULL,
	`event_id` text NOT NULL,
	`source_event_id` text NOT NULL,
	`seq` integer NOT NULL,
	`seq_ids` text NOT NULL,
	`turn_id` text,
	`payload` blob NOT NULL,
	`occurred_at` text NOT NULL,
	`acked_at` integer,
	`pull_only` integer DEFAULT false NOT NULL,
	`created_at` integer NOT NULL,
	FOREIGN KEY (`session_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `session_events_seq` ON `session_events` (`session_id`,`event_stream_id`,`seq`);--> statement-breakpoint
CREATE UNIQUE INDEX `session_events_event` ON `session_events` (`session_id`,`event_stream_id`,`event_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `session_events_source` ON `session_events` (`session_id`,`event_stream_id`,`source_event_id`);--> statement-breakpoint
CREATE INDEX `session_events_turn` ON `session_events` (`session_id`,`event_stream_id`,`turn_id`);--> statement-breakpoint
CREATE INDEX `session_events_unsent` ON `session_events` (`runtime_id`,`id`) WHERE acked_at IS NULL AND pull_only = 0;--> statement-breakpoint
CREATE TABLE `session_operation_results` (
	`identity_key` text NOT NULL,
	`scope` text NOT NULL,
	`key` text NOT NULL,
	`fingerprint` text NOT NULL,
	`response` text NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `scope`, `key`)
);
--> statement-breakpoint
CREATE INDEX `session_operation_results_created` ON `session_operation_results` (`created_at`);--> statement-breakpoint
CREATE TABLE `session_text_segments` (
	`session_id` text NOT NULL,
	`event_stream_id` text NOT NULL,
	`target_event_id` text NOT NULL,
	`turn_id` text NOT NULL,
	`first_seq` integer NOT NULL,
	`last_seq` integer NOT NULL,
	`raw_only` integer NOT NULL,
	`closed` integer DEFAULT false NOT NULL,
	`payload` blob,
	PRIMARY KEY(`session_id`, `event_stream_id`, `target_event_id`),
	FOREIGN KEY (`session_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `session_text_segments_first` ON `session_text_segments` (`session_id`,`event_stream_id`,`first_seq`);--> statement-breakpoint
CREATE TABLE `session_workspaces` (
	`workspace_id` text PRIMARY KEY NOT NULL,
	`session_id` text NOT NULL,
	`root` text NOT NULL,
	FOREIGN KEY (`session_id`) REFERENCES `chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE UNIQUE INDEX `session_workspaces_root` ON `session_workspaces` (`session_id`,`root`);