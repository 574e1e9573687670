export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    extensions:
      | 'SKILL_MD_MISSING_NAME'
      | 'SKILL_MD_NOT_A_FILE'
      | 'SKILL_MD_NO_FRONTMATTER'
      | 'SKILL_MD_YAML_PARSE_ERROR'
      | 'SKILL_SERVICE_UNAVAILABLE'
      | 'SSO_TICKET_UNANSWERED';
  }
}
