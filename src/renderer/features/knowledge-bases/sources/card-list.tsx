import { Trash2 } from 'lucide-react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { NotebookCard } from '#shared/knowledge-bases/records.ts';

interface CardListProps {
  cards: readonly NotebookCard[];
  canEdit: boolean;
  selected: ReadonlySet<string>;
  onSelect: (id: string, isSelected: boolean) => void;
  onDelete: (card: NotebookCard) => void;
}

/** Lists the notes that the user has written in a notebook. */
export function CardList({ cards, canEdit, selected, onSelect, onDelete }: CardListProps) {
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-medium">{t('knowledgeBase.notes')}</h2>
      <ul
        aria-label={t('knowledgeBase.notes')}
        className={classNames(cardFrame, 'divide-y divide-line')}
      >
        {cards.map((card) => {
          const name = card.title || t('knowledgeBase.emptyContents');
          return (
            <li key={card.id} className="flex items-center gap-3 py-2.5 pr-2 pl-3">
              {canEdit && (
                <input
                  type="checkbox"
                  aria-label={t('knowledgeBase.select', { name })}
                  className="size-4 shrink-0 accent-accent"
                  checked={selected.has(card.id)}
                  onChange={({ target }) => onSelect(card.id, target.checked)}
                />
              )}
              <details className="min-w-0 flex-1">
                <summary className="truncate">{name}</summary>
                <p className="selectable mt-1 whitespace-pre-wrap text-muted">{card.text}</p>
              </details>
              {canEdit && (
                <IconButton
                  icon={Trash2}
                  label={t('knowledgeBase.delete.item', { name })}
                  onClick={() => onDelete(card)}
                />
              )}
            </li>
          );
        })}
      </ul>
    </section>
  );
}
