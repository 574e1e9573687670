import { useQuery } from '@tanstack/react-query';
import { Popover } from 'radix-ui';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { Tooltip } from '#renderer/platform/design/tooltip.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatCount } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationContext, useConversationState } from './use-conversation.ts';

/** The main process stores the numbers shortly after a turn, and at the latest after this long. */
const storedWithinMs = 6000;
const warningPercent = 80;

const categoryLabels = {
  'System prompt': 'context.instructions',
  Tools: 'context.tools',
  'MCP tools': 'context.moreTools',
  Messages: 'context.messages',
} as const;

/** Shows how much of the model's context window the conversation fills. */
export function ContextMeter() {
  const usage = useContextUsage();
  if (!usage?.maxTokens) return null;
  const { percentage = 0, totalTokens = 0, maxTokens, categories = [] } = usage;
  const percent = Math.ceil(percentage * 100);
  const label = t('context.used', { percent });
  return (
    <Popover.Root>
      <Tooltip text={label} side="top">
        <Popover.Trigger asChild>
          <Button kind="quiet" aria-label={label} className="px-2">
            <Pie percent={percent} />
          </Button>
        </Popover.Trigger>
      </Tooltip>
      <Popover.Portal>
        <Popover.Content
          aria-label={label}
          side="top"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          // Esc would otherwise stop the running turn too.
          onEscapeKeyDown={(event) => event.stopPropagation()}
          className="z-50 w-72 animate-appear rounded-card bg-raised p-4 shadow-floating outline-none"
        >
          <p className="font-medium">{label}</p>
          <p className="text-small text-muted">
            {t('context.tokens', { used: formatCount(totalTokens), all: formatCount(maxTokens) })}
          </p>
          <dl className="my-3 grid grid-cols-[1fr_auto] gap-1 empty:hidden">
            {categories.map(({ name, tokens }) => (
              <div key={name} className="contents">
                <dt>{labelOf(name)}</dt>
                <dd className="text-right text-muted tabular-nums">{formatCount(tokens)}</dd>
              </div>
            ))}
          </dl>
          <p className="text-small text-muted">{t('context.explanation')}</p>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

/** Draws a pie, because a partly filled ring looks like a spinner. */
function Pie({ percent }: { percent: number }) {
  const circle = { cx: 8, cy: 8, pathLength: 100 };
  return (
    <svg viewBox="0 0 16 16" aria-hidden className="size-4 -rotate-90 fill-none">
      <circle {...circle} r={6.5} strokeWidth={1.25} className="stroke-muted" />
      <circle
        {...circle}
        r={3}
        strokeWidth={6}
        strokeDasharray={`${percent} 100`}
        className={classNames(percent >= warningPercent ? 'stroke-warning' : 'stroke-muted')}
      />
    </svg>
  );
}

/** Returns the stored numbers, and asks again after each turn until they are that turn's. */
function useContextUsage() {
  const { subChat } = useConversationContext();
  const isWorking = useConversationState(({ turn }) => turn !== undefined);
  const [phase, setPhase] = useState(() => ({ isWorking, since: Date.now(), previous: 0 }));
  if (phase.isWorking !== isWorking) {
    setPhase(({ since }) => ({ isWorking, since: Date.now(), previous: since }));
  }
  const { data } = useQuery({
    ...useRpc().agent.getContextUsage.queryOptions({ subChatId: subChat.id }),
    staleTime: 0,
    refetchInterval({ state }) {
      const isFresh = (state.data?.updatedAt ?? 0) > phase.previous;
      return isWorking || isFresh || Date.now() - phase.since > storedWithinMs ? false : 500;
    },
  });
  return data;
}

function labelOf(category: string): string {
  return Object.hasOwn(categoryLabels, category)
    ? t(categoryLabels[category as keyof typeof categoryLabels])
    : category;
}
