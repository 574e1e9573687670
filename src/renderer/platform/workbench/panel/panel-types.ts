import type { Atom } from 'jotai';
import type { LucideIcon } from 'lucide-react';
import type { ComponentType } from 'react';
import * as z from 'zod/mini';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

/** A tab of the panel beside a conversation. It is stored with its task. */
export const panelTabSchema = z.object({
  /** Selects the `PanelTabType` that renders the tab. */
  kind: z.string(),
  /** Tells the tabs of one kind apart. A file's tab uses the path. */
  id: z.string(),
  /** Replaces the title of the tab's type. */
  title: z.optional(z.string()),
  /** Belongs to the tab's type, which must validate it. */
  data: z.optional(z.record(z.string(), z.unknown())),
});

export type PanelTab = z.infer<typeof panelTabSchema>;

/** What the panel knows of its task. */
export interface PanelChat
  extends
    Pick<ChatRecord, 'id' | 'hasPrivateWorkspace'>,
    Partial<Pick<ChatRecord, 'appId' | 'forkedFrom'>> {
  /** Set for a task that runs in the background. Its panel has only tabs of the types for such tasks. */
  isBackground?: boolean;
  /** Set for a space, whose panel has only tabs of the types for spaces. */
  isSpace?: boolean;
  /** The scope of a task that runs in the background. */
  cloudScope?: CloudScope;
}

export interface PanelTabProps {
  chat: PanelChat;
  subChatId: string;
  tab: PanelTab;
  /** False while another tab covers this one. Recently shown tabs stay mounted. */
  isActive: boolean;
}

export interface PanelTabType {
  kind: string;
  title: LabelKey;
  icon: LucideIcon;
  /** Returns an icon for one tab, in place of the type's. */
  iconOf?: (tab: PanelTab) => LucideIcon;
  /** Returns the address of a picture that replaces the icon. */
  imageOf?: (tab: PanelTab) => string | undefined;
  /**
   * The tasks that can have such tabs: those that run in the background, or all. By default, only those with a
   * conversation on this computer. Spaces have tabs of their own.
   */
  tasks?: 'background' | 'all' | 'space';
  /** Offers the type in the panel's "New tab" menu. The first such type fills an empty panel. */
  isListed?: boolean;
  /** Tabs that the "New tab" menu offers beside the listed types. */
  newTabs?: Atom<readonly PanelTab[]>;
  /** Called when the user closes a tab. Resolves to false if it has to stay, for example because of unsaved work. */
  mayClose?: (tab: PanelTab, chatId: string) => Promise<boolean>;
  /** Use `lazy`, so that the tab's code loads when it is first shown. */
  component: ComponentType<PanelTabProps>;
  /** Keeps the tabs up to date while their task is open, even if the panel is closed. Use `lazy`. */
  companion?: ComponentType<Pick<PanelTabProps, 'chat' | 'subChatId'>>;
}
