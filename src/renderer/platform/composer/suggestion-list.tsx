import { Fragment, useEffect, useLayoutEffect, useRef } from 'react';
import { t } from '../locale/t.ts';
import type { Suggestion } from './suggestions.ts';

/** Fits the file suggestions together with all built-in skills. */
const maxHeight = 400;
const windowMargin = 20;
const headerHeight = 60;

interface SuggestionListProps {
  id: string;
  suggestions: readonly Suggestion[];
  chosen: Suggestion;
  onChoose: (suggestion: Suggestion) => void;
}

/** Lists the suggestions next to the composer. The focus stays in the message box. */
export function SuggestionList({ id, suggestions, chosen, onChoose }: SuggestionListProps) {
  const current = useRef<HTMLLIElement>(null);
  useEffect(() => {
    current.current?.scrollIntoView({ block: 'nearest' });
  }, [chosen]);
  const list = useRef<HTMLUListElement>(null);
  // The list opens on the side with more room. On the new-task page, that is below the composer.
  useLayoutEffect(() => {
    const element = list.current!;
    const { top = 0, bottom = 0 } = element.offsetParent?.getBoundingClientRect() ?? {};
    const above = top - headerHeight;
    const below = window.innerHeight - bottom - windowMargin;
    element.dataset.side = below > above ? 'below' : 'above';
    element.style.maxHeight = `${Math.min(maxHeight, Math.max(above, below))}px`;
  }, []);
  return (
    <ul
      ref={list}
      id={id}
      role="listbox"
      aria-label={t('composer.suggestions')}
      className="absolute inset-x-0 bottom-full z-20 my-2 animate-rise overflow-y-auto rounded-card bg-raised p-1 shadow-floating data-[side=below]:top-full data-[side=below]:bottom-auto"
    >
      {suggestions.map((suggestion, index) => {
        const { icon: Icon, name, hint, section, detail } = suggestion;
        const isChosen = suggestion === chosen;
        return (
          <Fragment key={index}>
            {section && section !== suggestions[index - 1]?.section && (
              <li aria-hidden className="px-2 pt-2 pb-1 text-small text-muted">
                {section}
              </li>
            )}
            <li
              ref={isChosen ? current : undefined}
              id={`${id}-${index}`}
              role="option"
              aria-selected={isChosen}
              // A click would come too late: the blur of the message box closes the list.
              onMouseDown={(event) => {
                event.preventDefault();
                onChoose(suggestion);
              }}
              className="flex h-8 items-center gap-2 rounded-control px-2 hover:bg-hover aria-selected:bg-hover"
            >
              <Icon size={16} className="text-muted" aria-hidden />
              <span className="shrink-0">{name}</span>
              {hint && <span className="max-w-1/4 shrink-0 truncate text-faint">{hint}</span>}
              <span className="truncate text-small text-muted">{detail}</span>
            </li>
          </Fragment>
        );
      })}
    </ul>
  );
}
