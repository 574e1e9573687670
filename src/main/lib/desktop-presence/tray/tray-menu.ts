import type { TrayMenuEntry } from '#platform/shell/api.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { DesktopRecentChat } from './recent-chats.ts';

/** A task of another device. */
export interface MetadataTask {
  token: string;
  name: string;
}

interface Content {
  pending: readonly DesktopRecentChat[];
  recent: readonly DesktopRecentChat[];
  metadata: readonly MetadataTask[];
}

interface Actions {
  openChat: (chatId: string) => void;
  openMetadataTask: (token: string) => void;
}

const maxLabelLength = 40;

/** Returns the part of the menu that lists tasks. A task that waits for the user is not listed twice. */
export function buildTaskEntries(
  { pending, recent, metadata }: Content,
  { openChat, openMetadataTask }: Actions,
  t: Translator,
): TrayMenuEntry[] {
  const waiting = new Set(pending.map(({ id }) => id));
  const toEntry = ({ id, name }: DesktopRecentChat): TrayMenuEntry => ({
    label: shorten(name || t('sidebar.untitled')),
    onClick: () => openChat(id),
  });
  const groups: [title: string, entries: TrayMenuEntry[]][] = [
    [t('tray.pending'), pending.map(toEntry)],
    [t('tray.recent'), recent.filter(({ id }) => !waiting.has(id)).map(toEntry)],
    [
      t('tray.otherDevices'),
      metadata.map(({ token, name }) => ({
        label: shorten(name || t('sidebar.untitled')),
        onClick: () => openMetadataTask(token),
      })),
    ],
  ];
  return groups
    .filter(([, entries]) => entries.length > 0)
    .flatMap(([title, entries], index): TrayMenuEntry[] => [
      ...(index > 0 ? [{ kind: 'separator' } as const] : []),
      { label: title, isEnabled: false },
      ...entries,
    ]);
}

function shorten(name: string): string {
  const characters = Array.from(name.replaceAll(/\s+/g, ' ').trim());
  if (characters.length <= maxLabelLength) return characters.join('');
  return `${characters.slice(0, maxLabelLength - 1).join('')}…`;
}
