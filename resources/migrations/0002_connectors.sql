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