import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';

export const businessPageKind = 'business-page';

/** Returns the tab of a page. It is stored with its task, and opens the page again after a restart. */
export function businessPageTab(id: string, url: string, subChatId: string): PanelTab {
  return { kind: businessPageKind, id, data: { url, subChatId } };
}

export function urlOf({ data }: PanelTab): string {
  return typeof data?.url === 'string' ? data.url : '';
}

/** Returns the conversation that a page belongs to. */
export function conversationOfPage({ data }: PanelTab, openSubChatId: string): string {
  return typeof data?.subChatId === 'string' ? data.subChatId : openSubChatId;
}

/** Names the place of a page in this window. */
export function placeOfPage({ id }: PanelTab, chatId: string): string {
  return `${chatId}/${id}`;
}

/** Accepts only a picture itself. An address could lead this page to the servers of the user's machine. */
export function iconOfPage({ data }: PanelTab): string | undefined {
  const icon = data?.icon;
  return typeof icon === 'string' && icon.startsWith('data:image/') ? icon : undefined;
}
