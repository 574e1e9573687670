import { disposeAll } from '#shared/async/disposable.ts';
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';

/** Loads what is shown of the memory again after an agent, a background job or another window has changed it. */
export function MemoryChanges() {
  const session = usePageSession();
  const refreshEntries = useEffectEvent(useRefreshEntries());
  const refreshActivity = useEffectEvent(useRefreshActivity());
  const refreshSuggestions = useEffectEvent(useRefreshSuggestions());
  useEffect(() => {
    const ends = [
      session.onDesktopEvent('onMemoryChanged', () => void refreshEntries()),
      session.onDesktopEvent('onSkillSuggested', () => void refreshSuggestions()),
      session.onDesktopEvent('onAwarenessActivityCommitted', () => {
        void refreshActivity();
        void refreshSuggestions();
      }),
    ];
    return () => {
      disposeAll(ends);
    };
  }, [session]);
  return null;
}

export function useRefreshEntries(): () => Promise<unknown> {
  const { awareness } = usePageSession().rpc;
  return useRefresh([awareness.listEntries, awareness.listDailyEntries, awareness.readFile]);
}

function useRefreshActivity(): () => Promise<unknown> {
  const { awareness } = usePageSession().rpc;
  return useRefresh([awareness.getNudgeLogs, awareness.getNudgeStats, awareness.getMemoryChart]);
}

export function useRefreshSuggestions(): () => Promise<unknown> {
  const { awareness } = usePageSession().rpc;
  return useRefresh([awareness.getSkillSuggestions, awareness.getSkillSuggestionsBySubChat]);
}

function useRefresh(lists: readonly { queryFilter: () => object }[]): () => Promise<unknown> {
  const queryClient = useQueryClient();
  return () => Promise.all(lists.map((list) => queryClient.invalidateQueries(list.queryFilter())));
}
