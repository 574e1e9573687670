CREATE TABLE `voice_input_history` (
	`id` integer PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`raw_text` text NOT NULL,
	`final_text` text NOT NULL,
	`target_app_name` text,
	`insert_method` text NOT NULL,
	`insert_status` text NOT NULL,
	`error_message` text,
	`created_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `voice_input_history_identity` ON `voice_input_history` (`identity_key`,`created_at`);--> statement-breakpoint
CREATE TABLE `voice_input_hotwords` (
	`id` integer PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`text` text NOT NULL,
	`normalized_text` text NOT NULL,
	`enabled` integer DEFAULT true NOT NULL,
	`source` text NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `voice_input_hotwords_word` ON `voice_input_hotwords` (`identity_key`,`normalized_text`);