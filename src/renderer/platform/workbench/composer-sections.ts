import type { LucideIcon } from 'lucide-react';
import type { LabelKey } from '#shared/locale/page-texts.ts';

/**
 * The slash menu opens when a message starts with "/", the mention menu when a word starts with "@", and the plus menu
 * from the "+" button.
 */
export type ComposerMenu = 'slash' | 'mention' | 'plus';

export interface ComposerMenuContext {
  /** False while the menu is closed. Pass it as `enabled` to queries. */
  isOpen: boolean;
  /** The folder that the task works in, if it has one. */
  directory?: string;
  /** The key of the message's draft. Only the plus menu passes it. */
  conversation?: string;
}

interface ItemPresentation {
  icon: LucideIcon;
  name: string;
  /** Shown after the name. Says what to type next, such as "[customer]". */
  hint?: string;
  /** A second line that explains the item. */
  detail?: string;
  /** Another name under which typing finds the item. */
  keyword?: string;
  /** The skills that come with the item, so that the mention menu does not list them too. */
  skillNames?: readonly string[];
}

/** Choosing an item either inserts a mention into the message or runs an action. */
export type ComposerItem = ItemPresentation &
  ({ mention: { label: string; token: string } } | { run: () => void });

/** A group of items that a feature adds to the menus of the composer. */
export interface ComposerSection {
  id: string;
  title: LabelKey;
  icon: LucideIcon;
  menus: readonly ComposerMenu[];
  /** A React hook that returns all items. The menu filters them by what the user types. */
  useItems: (context: ComposerMenuContext) => readonly ComposerItem[];
}
