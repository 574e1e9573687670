CREATE TABLE `im_channel_configs` (
	`identity_key` text NOT NULL,
	`channel_id` text NOT NULL,
	`revision` integer NOT NULL,
	`encrypted_config` blob,
	`migration_pending` integer DEFAULT false NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `channel_id`)
);
--> statement-breakpoint
CREATE TABLE `im_channel_pairings` (
	`id` text PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`channel_id` text NOT NULL,
	`robot_id` text NOT NULL,
	`binding_key` text NOT NULL,
	`conversation_type` text NOT NULL,
	`subject_name` text NOT NULL,
	`sender_staff_id` text,
	`request_id` text,
	`request_revision` integer,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `im_channel_pairings_subject` ON `im_channel_pairings` (`identity_key`,`channel_id`,`robot_id`,`binding_key`);--> statement-breakpoint
CREATE TABLE `im_channel_states` (
	`identity_key` text NOT NULL,
	`channel_id` text NOT NULL,
	`key` text NOT NULL,
	`encrypted_value` blob NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `channel_id`, `key`)
);
--> statement-breakpoint
CREATE TABLE `im_pending_pairings` (
	`id` text PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`channel_id` text NOT NULL,
	`robot_id` text NOT NULL,
	`binding_key` text NOT NULL,
	`revision` integer NOT NULL,
	`encrypted_payload` blob NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX `im_pending_pairings_subject` ON `im_pending_pairings` (`identity_key`,`channel_id`,`robot_id`,`binding_key`);