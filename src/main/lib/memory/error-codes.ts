export {};
declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    memory:
      | 'AWARENESS_DISABLED'
      | 'CAPACITY_EXCEEDED'
      | 'CLOUD_MEMORY_DISABLED'
      | 'CLOUD_MEMORY_MIGRATION_CONFLICT'
      | 'CLOUD_MEMORY_UNAVAILABLE'
      | 'INVALID_ARGUMENT'
      | 'MEMORY_ENTRY_NOT_FOUND'
      | 'MEMORY_FILE_CHANGED'
      | 'MEMORY_FILE_LOCKED'
      | 'MEMORY_FILE_TOO_LARGE'
      | 'MEMORY_REJECTED'
      | 'MEMORY_REPLICA_MOVED'
      | 'REPLICA_CHANGED'
      | 'SKILL_SUGGESTION_NOT_FOUND';
  }
}
