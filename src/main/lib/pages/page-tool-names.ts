export const pageToolNames = {
  policy: 'nuvikwork_pages_policy',
  publish: 'nuvikwork_pages_publish',
  provisionDatabase: 'nuvikwork_pages_provision_database',
  applyMigration: 'nuvikwork_pages_apply_migration',
} as const;
