import { useQuery } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { EngineOverview } from '#shared/models/engine-overview.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';

const installCommands: Partial<Record<ModelExecutionHarness, string>> = {
  opencode: 'npm install -g opencode-ai',
  codex: 'npm install -g @agentclientprotocol/codex-acp',
};

const tones = { ready: 'ok', missing: 'off', broken: 'error' } as const;

/** Lists the engines, with the command that installs each missing one. */
export default function EngineList() {
  // The user installs an engine in another window, and expects to see it on their return.
  const { data, error, isFetching, refetch } = useQuery({
    ...useRpc().engines.getOverview.queryOptions(),
    refetchOnMount: 'always',
    refetchOnWindowFocus: 'always',
  });
  if (data?.mayChoose === false) return null;
  return (
    <section>
      <div className="mb-2 flex items-center gap-4">
        <div className="flex-1">
          <h3 className="font-medium">{t('engines.title')}</h3>
          <p className="text-small text-muted">{t('engines.intro')}</p>
        </div>
        <Button isBusy={isFetching} onClick={() => void refetch()}>
          {t('engines.checkAgain')}
        </Button>
      </div>
      {error && <Notice tone="warning">{failureText(error)}</Notice>}
      {data && (
        <List label={t('engines.title')} isLabelHidden>
          {data.engines.map((engine) => (
            <EngineRow key={engine.id} {...engine} />
          ))}
        </List>
      )}
    </section>
  );
}

function EngineRow({ id, state }: EngineOverview['engines'][number]) {
  const engine = t(`engines.name.${id}`);
  const command = state === 'ready' ? undefined : installCommands[id];
  return (
    <ListRow
      title={engine}
      text={<Status tone={tones[state]}>{t(`engines.state.${state}`)}</Status>}
    >
      {command && (
        <div className="flex max-w-3/5 items-center gap-1">
          <code className="font-mono text-small wrap-anywhere select-all">{command}</code>
          <CopyButton text={() => command} label={t('engines.copyCommand', { engine })} />
        </div>
      )}
    </ListRow>
  );
}
