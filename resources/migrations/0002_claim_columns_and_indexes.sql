ALTER TABLE `chats` ADD `branch` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `base_branch` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `pr_url` text;--> statement-breakpoint
ALTER TABLE `chats` ADD `pr_number` integer;--> statement-breakpoint
ALTER TABLE `sub_chats` ADD `messages_migrated_at` integer;--> statement-breakpoint
ALTER TABLE `identity_connector_heads` ADD `source_digest` text;--> statement-breakpoint
ALTER TABLE `identity_connector_heads` ADD `storage_version` integer DEFAULT 1 NOT NULL;--> statement-breakpoint
CREATE UNIQUE INDEX `messages_id` ON `messages` (`id`);
--> statement-breakpoint
-- Earlier versions indexed only the first 64,000 characters of a message. Queue the longer ones again.
INSERT OR IGNORE INTO `messages_fts_outdated` SELECT `row_id` FROM `messages`
WHERE octet_length(`searchable_text`) > 64000;
