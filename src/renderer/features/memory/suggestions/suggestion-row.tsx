import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { SkillSuggestion } from '#shared/memory/awareness-records.ts';
import { useCarryOut, useDismiss } from './use-carry-out.ts';

const openTask = (chatId: string) => mainNavigation.navigate({ type: 'chat', chatId });

export function SuggestionRow({ suggestion }: { suggestion: SkillSuggestion }) {
  const { awareness } = useRpc();
  const { id, skillName, summary, rationale, status, action, evolutionChatId } = suggestion;
  const details = useQuery(awareness.getSkillSuggestion.queryOptions(id)).data;
  const { sourceChatId = null, sourceChatName } = details ?? {};
  const carryOut = useCarryOut();
  const dismiss = useDismiss();
  return (
    <li className="px-4 py-3">
      <p className="font-medium wrap-anywhere">{skillName}</p>
      <p className="selectable wrap-anywhere">{summary}</p>
      {rationale && <p className="selectable text-small wrap-anywhere text-muted">{rationale}</p>}
      {sourceChatId !== null && (
        <button
          type="button"
          className="max-w-full truncate rounded-control text-small text-muted hover:text-ink hover:underline"
          onClick={() => openTask(sourceChatId)}
        >
          {t('memory.from', { name: sourceChatName || t('memory.unnamedTask') })}
        </button>
      )}
      <div className="mt-2 flex flex-wrap items-center gap-2">
        {status === 'pending' ? (
          <>
            <Button
              size="small"
              isBusy={carryOut.isPending}
              onClick={() => carryOut.mutate(suggestion)}
            >
              {t(`memory.suggestion.${action}`)}
            </Button>
            <Button size="small" kind="quiet" onClick={() => dismiss.mutate(id)}>
              {t('memory.suggestion.dismiss')}
            </Button>
          </>
        ) : (
          <>
            <Status tone="ok">{t('memory.suggestion.started')}</Status>
            {evolutionChatId !== null && (
              <Button size="small" kind="quiet" onClick={() => openTask(evolutionChatId)}>
                {t('memory.suggestion.open')}
              </Button>
            )}
          </>
        )}
      </div>
    </li>
  );
}
