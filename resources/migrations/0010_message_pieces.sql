CREATE TABLE `message_pieces` (
	`message_row_id` integer NOT NULL,
	`field` text NOT NULL,
	`number` integer NOT NULL,
	`text` text NOT NULL,
	PRIMARY KEY(`message_row_id`, `field`, `number`),
	FOREIGN KEY (`message_row_id`) REFERENCES `messages`(`row_id`) ON UPDATE no action ON DELETE cascade
);
