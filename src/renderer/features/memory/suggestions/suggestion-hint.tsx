import { useAtom } from 'jotai';
import { Lightbulb } from 'lucide-react';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';
import { SidebarItem } from '#renderer/platform/workbench/sidebar-item.tsx';
import { openMemory } from '../memory-tab.ts';
import { useOpenSuggestions } from './use-suggestions.ts';

/** The time of the newest suggestion that the user has seen, in milliseconds since the epoch. */
const lastSeenOf = ownStoredAtom('skill-suggestions-seen', z.number(), 0);

export function useLastSeen() {
  return useAtom(lastSeenOf(usePageSession().scope.identityKey));
}

/** Links to new skill suggestions in the sidebar until the user has looked at them. */
export function SuggestionHint() {
  const { suggestions = [] } = useOpenSuggestions();
  const [lastSeen] = useLastSeen();
  const count = suggestions.filter(
    ({ status, createdAt }) => status === 'pending' && createdAt.getTime() > lastSeen,
  ).length;
  if (count === 0) return null;
  return (
    <SidebarItem
      icon={Lightbulb}
      label={t('memory.suggestions.new', { count })}
      onClick={() => openMemory('skills')}
    />
  );
}
