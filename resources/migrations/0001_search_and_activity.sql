-- The index holds only terms, no texts: see search-terms.ts for how a text becomes terms.
CREATE VIRTUAL TABLE `messages_fts` USING fts5(
	`searchable_text`,
	content = '',
	contentless_delete = 1,
	tokenize = 'unicode61 remove_diacritics 2'
);
--> statement-breakpoint
-- Twice the usual number of parts before some are merged: indexing takes a third less time.
INSERT INTO `messages_fts` (`messages_fts`, `rank`) VALUES ('automerge', 8);
--> statement-breakpoint
-- Messages up to this number are in the index, but for those in the list below. New ones need no mark.
CREATE TABLE `messages_fts_progress` (`indexed_row_id` integer NOT NULL);
--> statement-breakpoint
INSERT INTO `messages_fts_progress` VALUES (0);
--> statement-breakpoint
CREATE TABLE `messages_fts_outdated` (`row_id` integer PRIMARY KEY NOT NULL);
--> statement-breakpoint
-- Not with OR IGNORE: the statement that fires a trigger overrules its way to deal with conflicts.
CREATE TRIGGER `messages_fts_updated` AFTER UPDATE OF `searchable_text` ON `messages`
WHEN new.`searchable_text` IS NOT old.`searchable_text` BEGIN
	INSERT INTO `messages_fts_outdated` SELECT new.`row_id`
	WHERE NOT EXISTS (SELECT 1 FROM `messages_fts_outdated` WHERE `row_id` = new.`row_id`);
END;
--> statement-breakpoint
CREATE TRIGGER `messages_fts_deleted` AFTER DELETE ON `messages` BEGIN
	INSERT INTO `messages_fts_outdated` SELECT old.`row_id`
	WHERE NOT EXISTS (SELECT 1 FROM `messages_fts_outdated` WHERE `row_id` = old.`row_id`);
END;
--> statement-breakpoint
CREATE TRIGGER `chats_created` AFTER INSERT ON `chats` WHEN new.`last_round_started_at` = 0 BEGIN
	UPDATE `chats` SET `last_round_started_at` = new.`created_at` WHERE `id` = new.`id`;
END;
--> statement-breakpoint
CREATE TRIGGER `chats_round_started` AFTER INSERT ON `messages` WHEN new.`role` = 'user' BEGIN
	UPDATE `chats` SET `last_round_started_at` = new.`created_at`
	WHERE `id` = new.`chat_id` AND `last_round_started_at` < new.`created_at`;
END;
