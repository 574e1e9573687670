import { Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { NotebookCard } from '#shared/knowledge-bases/records.ts';
import { NoteDialog } from '../uploads/source-dialogs.tsx';

interface CardListProps {
  notebookId: string;
  cards: readonly NotebookCard[];
  canEdit: boolean;
  selected: ReadonlySet<string>;
  onSelect: (id: string, isSelected: boolean) => void;
  onDelete: (card: NotebookCard) => void;
}

/** Lists the notes that the user has written in a notebook. */
export function CardList({ notebookId, cards, selected, ...rowProps }: CardListProps) {
  const [edited, setEdited] = useState<NotebookCard>();
  return (
    <section className="mt-8">
      <h2 className="mb-2 font-medium">{t('knowledgeBase.notes')}</h2>
      <ul
        aria-label={t('knowledgeBase.notes')}
        className={classNames(cardFrame, 'divide-y divide-line')}
      >
        {cards.map((card) => (
          <CardRow
            key={card.id}
            card={card}
            isSelected={selected.has(card.id)}
            onEdit={setEdited}
            {...rowProps}
          />
        ))}
      </ul>
      {edited && (
        <NoteDialog notebookId={notebookId} note={edited} onClose={() => setEdited(undefined)} />
      )}
    </section>
  );
}

interface CardRowProps extends Pick<CardListProps, 'canEdit' | 'onSelect' | 'onDelete'> {
  card: NotebookCard;
  isSelected: boolean;
  onEdit: (card: NotebookCard) => void;
}

function CardRow({ card, canEdit, isSelected, onSelect, onEdit, onDelete }: CardRowProps) {
  const row = useRemovedRowFocus();
  const name = card.title || t('knowledgeBase.emptyContents');
  return (
    <li ref={row} className="flex items-center gap-3 py-2.5 pr-2 pl-3">
      {canEdit && (
        <input
          type="checkbox"
          aria-label={t('knowledgeBase.select', { name })}
          className="size-4 shrink-0 accent-accent"
          checked={isSelected}
          onChange={({ target }) => onSelect(card.id, target.checked)}
        />
      )}
      <details className="min-w-0 flex-1">
        <summary className="truncate">{name}</summary>
        <p className="selectable mt-1 whitespace-pre-wrap text-muted">{card.text}</p>
      </details>
      {canEdit && (
        <div className="flex shrink-0">
          <IconButton
            icon={Pencil}
            label={t('knowledgeBase.editNote.item', { name })}
            onClick={() => onEdit(card)}
          />
          <IconButton
            icon={Trash2}
            label={t('knowledgeBase.delete.item', { name })}
            onClick={() => onDelete(card)}
          />
        </div>
      )}
    </li>
  );
}
