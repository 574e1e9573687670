CREATE TABLE `managed_resources` (
	`identity_key` text NOT NULL,
	`org_id` text NOT NULL,
	`user_id` text NOT NULL,
	`resource_type` text NOT NULL,
	`resource_origin` text NOT NULL,
	`resource_id` text NOT NULL,
	`folder_name` text NOT NULL,
	`resolved_revision_id` text DEFAULT '' NOT NULL,
	`target_version` text DEFAULT '' NOT NULL,
	`content_hash` text NOT NULL,
	`source_market_item_id` text DEFAULT '' NOT NULL,
	`last_state_hash` text,
	`lease_expires_at` integer NOT NULL,
	`installed_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `resource_type`, `resource_id`)
);
--> statement-breakpoint
CREATE INDEX `managed_resources_owner` ON `managed_resources` (`org_id`,`user_id`);--> statement-breakpoint
CREATE TABLE `knowledge_bases` (
	`id` text NOT NULL,
	`identity_key` text NOT NULL,
	`owner_id` text NOT NULL,
	`title` text DEFAULT '' NOT NULL,
	`auto_search` integer DEFAULT false NOT NULL,
	`source` text DEFAULT 'owned' NOT NULL,
	PRIMARY KEY(`identity_key`, `id`)
);
--> statement-breakpoint
CREATE TABLE `identity_connector_credentials` (
	`identity_key` text NOT NULL,
	`connector_id` text NOT NULL,
	`expires_at` integer,
	`encrypted_payload` blob NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `connector_id`)
);
--> statement-breakpoint
CREATE TABLE `mcp_oauth_tokens` (
	`user_id` text NOT NULL,
	`server_name` text NOT NULL,
	`expires_at` integer,
	`encrypted_payload` blob NOT NULL,
	`encryption_version` integer NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`user_id`, `server_name`)
);
--> statement-breakpoint
CREATE TABLE `nudge_logs` (
	`id` text PRIMARY KEY NOT NULL,
	`identity_key` text,
	`type` text NOT NULL,
	`review_type` text NOT NULL,
	`title` text NOT NULL,
	`preview` text,
	`awareness_target` text,
	`sub_chat_id` text,
	`review_id` text,
	`duration_ms` integer,
	`is_error` integer DEFAULT false NOT NULL,
	`error_message` text,
	`created_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `nudge_logs_identity` ON `nudge_logs` (`identity_key`,`created_at`);--> statement-breakpoint
CREATE TABLE `skill_suggestions` (
	`id` text PRIMARY KEY NOT NULL,
	`skill_name` text NOT NULL,
	`action` text NOT NULL,
	`summary` text NOT NULL,
	`rationale` text,
	`confidence` real NOT NULL,
	`status` text DEFAULT 'pending' NOT NULL,
	`source_sub_chat_id` text NOT NULL,
	`evolution_chat_id` text,
	`skill_file_hash` text,
	`expires_at` integer NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `skill_suggestions_source` ON `skill_suggestions` (`source_sub_chat_id`,`status`);--> statement-breakpoint
CREATE INDEX `skill_suggestions_evolution` ON `skill_suggestions` (`evolution_chat_id`);