-- No version has written a draft yet.
DROP TABLE `session_drafts`;--> statement-breakpoint
CREATE TABLE `session_drafts` (
	`sub_chat_id` text PRIMARY KEY NOT NULL,
	`chat_id` text NOT NULL,
	`identity_key` text NOT NULL,
	`session_namespace` text NOT NULL,
	`window_storage_id` text NOT NULL,
	`submission_id` text,
	`retired_submission_ids` text DEFAULT '[]' NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `session_drafts_chat_id_unique` ON `session_drafts` (`chat_id`);--> statement-breakpoint
CREATE INDEX `session_drafts_owner` ON `session_drafts` (`identity_key`,`submission_id`);
