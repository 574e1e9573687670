import { useEffect, useLayoutEffect, useRef } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import type { Suggestion } from './suggestions.ts';

const mostHeight = 288;
const headerHeight = 60;

interface SuggestionListProps {
  id: string;
  suggestions: readonly Suggestion[];
  chosen: Suggestion;
  onChoose: (suggestion: Suggestion) => void;
}

/** Stands above the composer; the focus stays in the text. */
export function SuggestionList({ id, suggestions, chosen, onChoose }: SuggestionListProps) {
  const current = useRef<HTMLLIElement>(null);
  useEffect(() => {
    current.current?.scrollIntoView({ block: 'nearest' });
  }, [chosen]);
  const list = useRef<HTMLUListElement>(null);
  // No higher than the room below the header.
  useLayoutEffect(() => {
    const { style, offsetParent } = list.current!;
    const top = offsetParent?.getBoundingClientRect().top ?? 0;
    style.maxHeight = `${Math.min(mostHeight, top - headerHeight)}px`;
  }, []);
  return (
    <ul
      ref={list}
      id={id}
      role="listbox"
      aria-label={t('composer.suggestions')}
      className="absolute inset-x-0 bottom-full z-20 mb-2 animate-rise overflow-y-auto rounded-card bg-raised p-1 shadow-floating"
    >
      {suggestions.map((suggestion, index) => {
        const { icon: Icon, name, mention, detail } = suggestion;
        const isChosen = suggestion === chosen;
        return (
          <li
            key={mention.token}
            ref={isChosen ? current : undefined}
            id={`${id}-${index}`}
            role="option"
            aria-selected={isChosen}
            // Before the text loses the focus.
            onMouseDown={(event) => {
              event.preventDefault();
              onChoose(suggestion);
            }}
            className="flex h-8 items-center gap-2 rounded-control px-2 hover:bg-hover aria-selected:bg-hover"
          >
            <Icon size={16} className="text-muted" aria-hidden />
            <span className="shrink-0">{name}</span>
            <span className="truncate text-small text-muted">{detail}</span>
          </li>
        );
      })}
    </ul>
  );
}
