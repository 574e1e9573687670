DROP INDEX `chats_local_project`;--> statement-breakpoint
ALTER TABLE `chats` ADD `last_round_started_at` integer DEFAULT 0 NOT NULL;--> statement-breakpoint
CREATE INDEX `chats_active` ON `chats` (`identity_key`,`session_namespace`,`last_round_started_at`,`id`) WHERE archived_at IS NULL AND deleted_at IS NULL;--> statement-breakpoint
CREATE INDEX `chats_local_project` ON `chats` (`local_project_id`,`last_round_started_at`);--> statement-breakpoint
UPDATE `chats` SET `last_round_started_at` = max(`created_at`, coalesce(
	(SELECT max(`created_at`) FROM `messages` WHERE `chat_id` = `chats`.`id` AND `role` = 'user'), 0));
--> statement-breakpoint
CREATE TRIGGER `chats_created` AFTER INSERT ON `chats` WHEN new.`last_round_started_at` = 0 BEGIN
	UPDATE `chats` SET `last_round_started_at` = new.`created_at` WHERE `id` = new.`id`;
END;
--> statement-breakpoint
CREATE TRIGGER `chats_round_started` AFTER INSERT ON `messages` WHEN new.`role` = 'user' BEGIN
	UPDATE `chats` SET `last_round_started_at` = new.`created_at`
	WHERE `id` = new.`chat_id` AND `last_round_started_at` < new.`created_at`;
END;
