import { useMutation, useQuery } from '@tanstack/react-query';
import type { inferRouterOutputs } from '@trpc/server';
import { FileUp } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import type { AppRouter } from '#main/rpc/router.ts';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { RequestText } from '#renderer/platform/design/request-text.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';

const maxBytes = 1024 * 1024;

/** Adds the connectors of another program's configuration. It shows them first, and the user chooses. */
export function ImportDialog(props: { onClose: () => void; onSaved: (name?: string) => void }) {
  const { onClose, onSaved } = props;
  const { mcp } = useRpc();
  const [text, setText] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const [excluded, setExcluded] = useState<readonly string[]>([]);
  const inspection = useQuery({
    ...mcp.inspectMcpConfigImport.queryOptions({ text }),
    enabled: text.trim() !== '',
    retry: false,
    // The text may hold passwords.
    gcTime: 0,
  });
  const items = text.trim() ? (inspection.data?.items ?? []) : [];
  const unusableItems = text.trim() ? (inspection.data?.unusableItems ?? []) : [];
  const newNames = items.filter((item) => !item.targetExists).map(({ serverName }) => serverName);
  const chosen = newNames.filter((name) => !excluded.includes(name));
  const add = useMutation({
    ...mcp.importMcpConfig.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: ({ importedCount }) => {
      toast.success(t('connectors.import.done', { count: importedCount }));
    },
  });

  const submit = (): void => {
    setIsChecked(true);
    if (chosen.length === 0) return;
    // Not in the mutation's options, because those still apply after the user has cancelled the dialog.
    add.mutate({ text, includeServerNames: chosen }, { onSuccess: () => onSaved(chosen[0]) });
  };
  const toggle = (name: string): void =>
    setExcluded((held) =>
      held.includes(name) ? held.filter((other) => other !== name) : [...held, name],
    );
  const findProblem = (): string | undefined => {
    if (!text.trim()) return isChecked ? t('connectors.import.empty') : undefined;
    if (inspection.error) return connectorFailureText(inspection.error);
    if (!inspection.data) return undefined;
    if (items.length === 0) {
      const isEmpty = unusableItems.length === 0;
      return t(isEmpty ? 'connectors.import.nothing' : 'connectors.import.noneUsable');
    }
    return isChecked && chosen.length === 0 ? t('connectors.import.noneChosen') : undefined;
  };
  return (
    <FormDialog
      title={t('connectors.import')}
      description={t('connectors.import.text')}
      action={
        chosen.length > 0
          ? t('connectors.import.add', { count: chosen.length })
          : t('connectors.import.action')
      }
      isBusy={add.isPending}
      error={add.error ? connectorFailureText(add.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <FileButton onRead={setText} />
      <TextArea
        label={t('connectors.import.paste')}
        rows={6}
        className="font-mono text-small"
        placeholder={'{ "mcpServers": { … } }'}
        spellCheck={false}
        error={findProblem()}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <FoundConnectors items={items} chosen={chosen} onToggle={toggle} />
      <UnusableConnectors items={unusableItems} />
    </FormDialog>
  );
}

type Inspection = inferRouterOutputs<AppRouter>['mcp']['inspectMcpConfigImport'];

interface FoundConnectorsProps {
  items: Inspection['items'];
  chosen: readonly string[];
  onToggle: (name: string) => void;
}

/** Says what each connector would run or reach, so that the user knows what to choose. */
function FoundConnectors({ items, chosen, onToggle }: FoundConnectorsProps) {
  if (items.length === 0) return null;
  return (
    <fieldset>
      <legend className="mb-1.5 font-medium">{t('connectors.import.found')}</legend>
      {items.map(({ serverName, config, targetExists }) => (
        <div key={serverName} className="py-1">
          <label className="flex items-center gap-2">
            <input
              type="checkbox"
              className="size-4 accent-accent"
              disabled={targetExists}
              checked={chosen.includes(serverName)}
              onChange={() => onToggle(serverName)}
            />
            <span className="min-w-0 truncate">{escapeHidden(serverName)}</span>
            {targetExists && (
              <span className="text-small text-muted">{t('connectors.import.exists')}</span>
            )}
          </label>
          {!targetExists && (
            <div className="mt-1.5 ml-6">
              <RequestText {...describeServer(config, t)} />
            </div>
          )}
        </div>
      ))}
    </fieldset>
  );
}

function UnusableConnectors({ items }: { items: Inspection['unusableItems'] }) {
  const titleId = useId();
  if (items.length === 0) return null;
  return (
    <section aria-labelledby={titleId}>
      <h3 id={titleId} className="mb-1.5 font-medium">
        {t('connectors.import.unusable')}
      </h3>
      <ul>
        {items.map(({ serverName, reason }) => (
          <li key={serverName} className="py-1">
            <span className="block truncate">{serverName}</span>
            <span className="text-small text-muted">
              {t(`connectors.import.unusable.${reason}`)}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}

function FileButton({ onRead }: { onRead: (text: string) => void }) {
  const picker = useRef<HTMLInputElement>(null);
  const read = ([file]: readonly File[]): void => {
    if (!file) return;
    if (file.size > maxBytes) toast.error(t('connectors.import.tooLarge'));
    else file.text().then(onRead, () => toast.error(t('connectors.import.unreadable')));
  };
  return (
    <div>
      <FileInput
        ref={picker}
        accept=".json,application/json,text/plain"
        aria-label={t('connectors.import.file')}
        onChoose={read}
      />
      <Button icon={FileUp} onClick={() => picker.current?.click()}>
        {t('connectors.import.file')}
      </Button>
    </div>
  );
}
