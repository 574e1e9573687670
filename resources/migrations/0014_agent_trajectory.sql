CREATE TABLE `agent_trajectory_log` (
	`id` text PRIMARY KEY NOT NULL,
	`sub_chat_id` text NOT NULL,
	`turn_id` text NOT NULL,
	`seq` integer NOT NULL,
	`event_type` text NOT NULL,
	`source_event_id` text NOT NULL,
	`payload` blob NOT NULL,
	`occurred_at` integer NOT NULL
);
--> statement-breakpoint
CREATE INDEX `agent_trajectory_log_age` ON `agent_trajectory_log` (`occurred_at`);--> statement-breakpoint
CREATE UNIQUE INDEX `agent_trajectory_log_event` ON `agent_trajectory_log` (`sub_chat_id`,`source_event_id`);--> statement-breakpoint
CREATE UNIQUE INDEX `agent_trajectory_log_order` ON `agent_trajectory_log` (`sub_chat_id`,`turn_id`,`seq`);