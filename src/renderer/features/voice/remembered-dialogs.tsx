import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { Pencil, Trash2 } from 'lucide-react';
import { type ReactNode, Suspense, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRemovedRowFocus } from '#renderer/platform/design/use-removed-row-focus.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatMoment } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { maxHotwordLength } from '#shared/voice/voice-words.ts';

interface DialogProps {
  onClose: () => void;
}

/** The words and names that the speech server is told to expect. */
export function HotwordsDialog({ onClose }: DialogProps) {
  return (
    <RememberedDialog kind="words" onClose={onClose}>
      <Hotwords />
    </RememberedDialog>
  );
}

function Hotwords() {
  const { voice } = useRpc();
  const words = useSuspenseQuery(voice.listHotwords.queryOptions()).data;
  const refresh = useRefresh(voice.listHotwords.queryFilter());
  const add = useMutation({ ...voice.addHotword.mutationOptions(), ...refresh });
  const toggle = useMutation({ ...voice.setHotwordEnabled.mutationOptions(), ...refresh });
  const remove = useMutation({ ...voice.deleteHotword.mutationOptions(), ...refresh });
  const clear = useMutation({ ...voice.clearHotwords.mutationOptions(), ...refresh });
  const [text, setText] = useState('');
  return (
    <>
      <form
        className="mb-4 flex items-end gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          if (text.trim()) add.mutate({ text }, { onSuccess: () => setText('') });
        }}
      >
        <div className="flex-1">
          <TextField
            autoFocus
            label={t('voice.words.new')}
            value={text}
            maxLength={maxHotwordLength}
            onChange={({ target }) => setText(target.value)}
          />
        </div>
        <Button type="submit" isBusy={add.isPending} disabled={!text.trim()}>
          {t('voice.words.add')}
        </Button>
      </form>
      <RememberedList kind="words" count={words.length} onClear={() => clear.mutate()}>
        {words.map(({ id, text: word, enabled, source }) => (
          <RememberedRow
            key={id}
            text={word}
            detail={source === 'manual' ? undefined : t('voice.words.learned')}
            onDelete={() => remove.mutate({ id })}
          >
            <Switch
              label={t('voice.words.use', { text: word })}
              isOn={enabled}
              onChange={(isOn) => toggle.mutate({ id, enabled: isOn })}
            />
          </RememberedRow>
        ))}
      </RememberedList>
    </>
  );
}

/** What the application has learned from the user's corrections. */
export function HintsDialog({ onClose }: DialogProps) {
  return (
    <RememberedDialog kind="hints" onClose={onClose}>
      <Hints />
    </RememberedDialog>
  );
}

function Hints() {
  const { voice } = useRpc();
  const hints = useSuspenseQuery(voice.listHints.queryOptions()).data;
  const refresh = useRefresh(voice.listHints.queryFilter());
  const remove = useMutation({ ...voice.deleteHint.mutationOptions(), ...refresh });
  const replace = useMutation({ ...voice.replaceHint.mutationOptions(), ...refresh });
  const [edited, setEdited] = useState<{ before: string; after: string }>();
  const clear = useMutation({ ...voice.clearHints.mutationOptions(), ...refresh });
  if (edited) {
    const save = (): void => replace.mutate(edited, { onSuccess: () => setEdited(undefined) });
    return (
      <>
        <TextArea
          label={t('voice.hints.text')}
          value={edited.after}
          onChange={({ target }) => setEdited({ ...edited, after: target.value })}
        />
        <div className="mt-4 flex justify-end gap-2">
          <Button onClick={() => setEdited(undefined)}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            isBusy={replace.isPending}
            disabled={!edited.after.trim() || edited.after === edited.before}
            onClick={save}
          >
            {t('voice.hints.save')}
          </Button>
        </div>
      </>
    );
  }
  return (
    <RememberedList kind="hints" count={hints.length} onClear={() => clear.mutate()}>
      {hints.map((text) => (
        <RememberedRow key={text} text={text} onDelete={() => remove.mutate({ text })}>
          <IconButton
            icon={Pencil}
            label={t('voice.hints.edit', { text })}
            onClick={() => setEdited({ before: text, after: text })}
          />
        </RememberedRow>
      ))}
    </RememberedList>
  );
}

/** What was dictated lately. */
export function HistoryDialog({ onClose }: DialogProps) {
  return (
    <RememberedDialog kind="history" onClose={onClose}>
      <History />
    </RememberedDialog>
  );
}

function History() {
  const { voice } = useRpc();
  const items = useSuspenseQuery(voice.listHistory.queryOptions()).data;
  const refresh = useRefresh(voice.listHistory.queryFilter());
  const remove = useMutation({ ...voice.deleteHistoryItem.mutationOptions(), ...refresh });
  const clear = useMutation({ ...voice.clearHistory.mutationOptions(), ...refresh });
  return (
    <RememberedList kind="history" count={items.length} onClear={() => clear.mutate()}>
      {items.map(({ id, finalText, createdAt }) => (
        <RememberedRow
          key={id}
          text={finalText}
          detail={formatMoment(createdAt)}
          onDelete={() => remove.mutate({ id })}
        />
      ))}
    </RememberedList>
  );
}

type Kind = 'words' | 'hints' | 'history';

interface RememberedDialogProps extends DialogProps {
  kind: Kind;
  children: ReactNode;
}

function RememberedDialog({ kind, onClose, children }: RememberedDialogProps) {
  return (
    <Dialog
      isOpen
      title={t(`voice.${kind}.title`)}
      description={t(`voice.${kind}.description`)}
      onClose={onClose}
    >
      <Suspense fallback={<SkeletonLines label={t('design.loading')} />}>{children}</Suspense>
    </Dialog>
  );
}

interface RememberedListProps {
  kind: Kind;
  count: number;
  onClear: () => void;
  children: ReactNode;
}

function RememberedList({ kind, count, onClear, children }: RememberedListProps) {
  if (count === 0) return <p className="text-muted">{t(`voice.${kind}.empty`)}</p>;
  const askAndClear = async (): Promise<void> => {
    const question = { title: t(`voice.${kind}.clear.title`), action: t('voice.clear') };
    if (await confirm({ ...question, isDangerous: true })) onClear();
  };
  return (
    <>
      <List label={t(`voice.${kind}.title`)} isLabelHidden>
        {children}
      </List>
      <Button kind="quiet" icon={Trash2} className="-mt-5" onClick={() => void askAndClear()}>
        {t('voice.clear')}
      </Button>
    </>
  );
}

interface RememberedRowProps {
  text: string;
  detail?: string;
  onDelete: () => void;
  children?: ReactNode;
}

function RememberedRow({ text, detail, onDelete, children }: RememberedRowProps) {
  const row = useRemovedRowFocus();
  return (
    <li ref={row} className="flex items-center gap-3 py-2 pr-2 pl-4">
      <div className="min-w-0 flex-1">
        <p className="selectable wrap-anywhere">{text}</p>
        {detail && <p className="text-small text-muted">{detail}</p>}
      </div>
      {children}
      <IconButton icon={Trash2} label={t('voice.delete', { text })} onClick={onDelete} />
    </li>
  );
}

/** The list is read again after each change, also after one that failed because of a change elsewhere. */
function useRefresh(filter: Parameters<ReturnType<typeof useQueryClient>['invalidateQueries']>[0]) {
  const queryClient = useQueryClient();
  return { onSettled: () => queryClient.invalidateQueries(filter) };
}
