CREATE TABLE `identity_claim_components` (
	`job_id` text NOT NULL,
	`component` text NOT NULL,
	`state` text NOT NULL,
	PRIMARY KEY(`job_id`, `component`)
);
--> statement-breakpoint
CREATE TABLE `identity_claim_items` (
	`job_id` text NOT NULL,
	`component` text NOT NULL,
	`source_key` text NOT NULL,
	`target_digest` text NOT NULL,
	`state` text NOT NULL,
	PRIMARY KEY(`job_id`, `component`, `source_key`)
);
--> statement-breakpoint
CREATE TABLE `identity_claim_jobs` (
	`job_id` text PRIMARY KEY NOT NULL,
	`source_id` text NOT NULL,
	`claimant_identity_key` text,
	`claim_trigger` text NOT NULL,
	`plan_version` integer NOT NULL,
	`state` text NOT NULL,
	`created_at` integer NOT NULL,
	`attempt_id` text,
	`manifest_hash` text
);
--> statement-breakpoint
CREATE TABLE `identity_claim_moves` (
	`staged` text PRIMARY KEY NOT NULL,
	`target` text NOT NULL,
	`job_id` text NOT NULL
);
--> statement-breakpoint
CREATE TABLE `legacy_migration_sources` (
	`source_id` text PRIMARY KEY NOT NULL,
	`backup_manifest_hash` text NOT NULL,
	`discovered_at` integer NOT NULL
);
