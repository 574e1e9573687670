import type { ConnectorOpenIntent } from '#shared/mcp/connector-bridge/open-intent.ts';

export const EMBEDDED_APP_CONNECTOR_OPEN_EVENT = 'embedded-app:connector-open';
export const EMBEDDED_APP_SKILL_NAVIGATE_EVENT = 'embedded-app:skill-navigate';

/** The changes that an embedded web application may make only if the user agrees to each. */
export type ConsentKind =
  | 'install-skill'
  | 'update-skill'
  | 'remove-skill'
  | 'share-skill'
  | 'enable-skill'
  | 'disable-skill'
  | 'remove-plugin'
  | 'save-connector'
  | 'install-connector'
  | 'change-connector'
  | 'connect-connector'
  | 'disconnect-connector';

export interface ConsentQuestion {
  id: string;
  kind: ConsentKind;
  /** Names what would change. */
  subject: string;
  /** The sites from which something is loaded or to which the agent gets access, or the program that it gets. */
  sites?: string;
}

export type ChangedResource = 'skills' | 'connectors' | 'expertKits';

/** What an embedded web application asks of the window that shows it. */
export type WorkbenchNotice =
  /** Replaces the questions that wait for the user. */
  | { type: 'questions'; questions: readonly ConsentQuestion[] }
  /** The organisation has taken the application away. */
  | { type: 'withdrawn' }
  | { type: 'changed'; resource: ChangedResource }
  | { type: 'new-task'; text: string }
  | { type: typeof EMBEDDED_APP_CONNECTOR_OPEN_EVENT; intent: ConnectorOpenIntent }
  | {
      type: typeof EMBEDDED_APP_SKILL_NAVIGATE_EVENT;
      tab: 'all' | 'user';
      detailSkillId?: string;
    };
