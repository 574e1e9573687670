export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    extensions:
      | 'SKILL_MD_MISSING_NAME'
      | 'SKILL_MD_NOT_A_FILE'
      | 'SKILL_MD_NO_FRONTMATTER'
      | 'SKILL_MD_YAML_PARSE_ERROR'
      | 'SKILL_SERVICE_UNAVAILABLE'
      | 'SSO_TICKET_UNANSWERED'
      | 'PLUGIN_RUNTIME_PATH_INVALID'
      | 'PLUGIN_RUNTIME_SOURCE_CHANGED'
      | 'PLUGIN_RUNTIME_SOURCE_CHURN'
      | 'SKILL_DEFINITION_CHANGED';
  }
}
