import type Database from 'better-sqlite3';
import { sidebarGroup } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { normalizeSidebarChatGroupsSetting } from '#main/lib/data/projects/legacy-chat-groups.ts';
import { t } from '#main/lib/desktop/language.ts';
import { parseJson } from '#shared/json.ts';
import { type ForeignRow, readProjectedRows, readText } from '../foreign-data/read-rows.ts';

const colorNames = {
  red: 'dataImport.group.red',
  yellow: 'dataImport.group.yellow',
  green: 'dataImport.group.green',
  blue: 'dataImport.group.blue',
  design: 'dataImport.group.design',
  slides: 'dataImport.group.slides',
  writing: 'dataImport.group.writing',
} as const;

export interface SidebarGroup {
  id: string;
  name: string;
}

/**
 * Returns the coloured groups by which early versions sorted tasks, before there were projects, for each chat that is in one. A
 * task that came from a messaging channel belongs to none.
 */
export function readSidebarGroups(
  database: Database.Database,
  chats: readonly ForeignRow[],
): ReadonlyMap<string, SidebarGroup> {
  const stored = readProjectedRows(database, 'app_settings', ['key', 'value']).find(
    ({ key }) => key === 'sidebarChatGroups',
  );
  const groups = normalizeSidebarChatGroupsSetting(parseJson(String(stored?.value)));
  const known = new Map(
    groups.map(({ id, name }): [string, SidebarGroup] => {
      const key = colorNames[id as keyof typeof colorNames];
      return [id, { id, name: name ?? (key ? t(key) : id) }];
    }),
  );
  const channels = new Set(chats.flatMap((chat) => (chat.chat_type === 'im' ? chat.id : [])));
  return new Map(
    chats.flatMap((chat) => {
      const fields = new ChatFields(readText(chat.ext));
      const { sidebarGroupId, sidebarGroupColor } = fields.getAll(sidebarGroup);
      const group = known.get(sidebarGroupId ?? sidebarGroupColor ?? '');
      return group && !channels.has(chat.source_chat_id) ? [[String(chat.id), group] as const] : [];
    }),
  );
}
