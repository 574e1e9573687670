CREATE TABLE `space_outbox` (
	`command_id` text PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`space_id` text NOT NULL,
	`conversation_id` text NOT NULL,
	`command` text NOT NULL,
	`status` text NOT NULL,
	`error_code` text,
	`created_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `space_outbox_owner` ON `space_outbox` (`identity_key`,`created_at`);