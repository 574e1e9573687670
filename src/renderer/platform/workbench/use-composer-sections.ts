import type { LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { t } from '../locale/t.ts';
import type { ComposerItem, ComposerMenu, ComposerMenuContext } from './composer-sections.ts';
import { contributionRegistry } from './contributions.ts';

interface FilledSection {
  id: string;
  title: string;
  icon: LucideIcon;
  items: readonly ComposerItem[];
}

/** Returns the contributed sections of a menu with the items that match `query`. Omits empty sections. */
export function useComposerSections(
  menu: ComposerMenu,
  { query = '', ...context }: ComposerMenuContext & { query?: string },
): FilledSection[] {
  // Each section calls its own hook, so the list must not change while the component is mounted.
  const [sections] = useState(() =>
    contributionRegistry.list('composerSections').filter(({ menus }) => menus.includes(menu)),
  );
  return sections
    .map((section) => ({
      id: section.id,
      title: t(section.title),
      icon: section.icon,
      items: section.useItems(context).filter((item) => matchesQuery(item, query)),
    }))
    .filter(({ items }) => items.length > 0);
}

export function matchesQuery({ name, keyword = '' }: ComposerItem, query: string): boolean {
  return `${name}\n${keyword}`.toLowerCase().includes(query.toLowerCase());
}
