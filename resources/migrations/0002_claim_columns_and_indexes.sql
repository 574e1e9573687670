CREATE TABLE `byok_custom_models` (
	`key` text PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`display_name` text NOT NULL,
	`provider` text,
	`style` text,
	`format` text,
	`model` text NOT NULL,
	`url` text,
	`is_vl` integer NOT NULL,
	`is_reasoning` integer NOT NULL,
	`max_input_tokens` integer NOT NULL,
	`max_output_tokens` integer NOT NULL,
	`encrypted_parameters` text NOT NULL,
	`extra_params` text,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `byok_custom_models_owner` ON `byok_custom_models` (`identity_key`);--> statement-breakpoint
ALTER TABLE `chats` ADD `branch` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `base_branch` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `pr_url` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `pr_number` integer;--> statement-breakpoint
ALTER TABLE `sub_chats` ADD `messages_migrated_at` integer;--> statement-breakpoint
ALTER TABLE `local_projects` ADD `last_activity_at` integer;--> statement-breakpoint
ALTER TABLE `identity_connector_heads` ADD `source_digest` text;--> statement-breakpoint
ALTER TABLE `identity_connector_heads` ADD `storage_version` integer DEFAULT 1 NOT NULL;--> statement-breakpoint
CREATE UNIQUE INDEX `messages_id` ON `messages` (`id`);
--> statement-breakpoint
-- Earlier versions indexed only the first 64,000 characters of a message. Queue the longer ones again.
INSERT OR IGNORE INTO `messages_fts_outdated` SELECT `row_id` FROM `messages`
WHERE octet_length(`searchable_text`) > 64000;
