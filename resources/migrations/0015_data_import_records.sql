CREATE TABLE `data_import_records` (
	`id` text PRIMARY KEY NOT NULL,
	`source_instance` text NOT NULL,
	`capability` text NOT NULL,
	`entity_type` text NOT NULL,
	`source_id` text NOT NULL,
	`target_id` text NOT NULL,
	`state` text NOT NULL,
	`created_at` integer NOT NULL,
	`imported_at` integer
);
--> statement-breakpoint
CREATE UNIQUE INDEX `data_import_records_entry` ON `data_import_records` (`source_instance`,`capability`,`entity_type`,`source_id`);