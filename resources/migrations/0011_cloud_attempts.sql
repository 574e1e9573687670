CREATE TABLE `cloud_attempts` (
	`attempt_id` text PRIMARY KEY NOT NULL,
	`identity_key` text NOT NULL,
	`operation` text NOT NULL,
	`task_id` text,
	`registered_at` integer NOT NULL,
	`draft_revision` integer NOT NULL,
	`request` text NOT NULL,
	`draft` text,
	`project_assignment` text,
	`has_failed` integer NOT NULL,
	`error_code` text
);
--> statement-breakpoint
CREATE INDEX `cloud_attempts_owner` ON `cloud_attempts` (`identity_key`,`registered_at`);