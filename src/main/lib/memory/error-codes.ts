export {};
declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    memory:
      | 'AWARENESS_DISABLED'
      | 'CLOUD_MEMORY_UNAVAILABLE'
      | 'MEMORY_ENTRY_NOT_FOUND'
      | 'MEMORY_FILE_CHANGED'
      | 'MEMORY_FILE_LOCKED'
      | 'MEMORY_FILE_TOO_LARGE'
      | 'MEMORY_REJECTED'
      | 'SKILL_SUGGESTION_NOT_FOUND';
  }
}
