CREATE TABLE `kept_texts` (
	`identity_key` text NOT NULL,
	`name` text NOT NULL,
	`sub_chat_id` text,
	`encrypted_value` blob NOT NULL,
	`created_at` integer NOT NULL,
	`updated_at` integer NOT NULL,
	PRIMARY KEY(`identity_key`, `name`),
	FOREIGN KEY (`sub_chat_id`) REFERENCES `sub_chats`(`id`) ON UPDATE no action ON DELETE cascade
);
--> statement-breakpoint
CREATE INDEX `kept_texts_conversation` ON `kept_texts` (`sub_chat_id`);