import { t } from '#renderer/platform/locale/t.ts';

interface ContentCounts {
  skillCount?: number;
  commandCount?: number;
  connectorCount?: number;
}

/** Returns what a plugin brings, such as "2 skills · 1 connector". */
export function describeContents(counts: ContentCounts): string {
  const { skillCount = 0, commandCount = 0, connectorCount = 0 } = counts;
  return [
    skillCount > 0 && t('plugins.contents.skills', { count: skillCount }),
    commandCount > 0 && t('plugins.contents.commands', { count: commandCount }),
    connectorCount > 0 && t('plugins.contents.connectors', { count: connectorCount }),
  ]
    .filter(Boolean)
    .join(' · ');
}
