import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { type SubmitEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { GetKeyButton } from '#renderer/platform/design/get-key-button.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import {
  type SearchFailure,
  type SearchServer,
  searchServerSchema,
} from '#shared/agent-services.ts';
import { completeWebAddress } from '#shared/web-address.ts';

type Provider = SearchServer['provider'];

const braveKeyPage = 'https://brave.com/search/api/';

export default function WebSearchPage() {
  const { search } = useSuspenseQuery(useRpc().agentTools.getServices.queryOptions()).data;
  const [provider, setProvider] = useState<Provider | 'off'>(search?.provider ?? 'off');
  const save = useSaveServer();
  const choose = (next: Provider | 'off'): void => {
    setProvider(next);
    if (next !== 'off') return;
    save.mutate({ server: null }, { onError: () => setProvider(search?.provider ?? 'off') });
  };
  return (
    <SettingsGroup>
      <SettingsChoice
        title={t('webSearch.provider')}
        text={t('webSearch.provider.text')}
        value={provider}
        options={[
          { value: 'off', label: t('webSearch.off') },
          { value: 'searxng', label: 'SearXNG' },
          { value: 'brave', label: 'Brave Search' },
        ]}
        onChange={choose}
      />
      {provider !== 'off' && (
        <ServerForm
          key={provider}
          provider={provider}
          storedUrl={provider === 'searxng' ? search?.url : undefined}
        />
      )}
      <div role="status" className="px-4 py-3">
        <Status tone={search ? 'ok' : 'off'}>
          {t(search ? `webSearch.active.${search.provider}` : 'webSearch.inactive')}
        </Status>
      </div>
    </SettingsGroup>
  );
}

function useSaveServer() {
  const { agentTools } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...agentTools.setSearchServer.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(agentTools.getServices.queryFilter()),
  });
}

/** Asks for the one thing that a provider needs: an address or a key. */
function ServerForm({ provider, storedUrl = '' }: { provider: Provider; storedUrl?: string }) {
  const [value, setValue] = useState(storedUrl);
  const [isMalformed, setIsMalformed] = useState(false);
  const save = useSaveServer();
  const isKey = provider === 'brave';
  const submit = (event: SubmitEvent): void => {
    event.preventDefault();
    const { data: server } = searchServerSchema.safeParse({
      provider,
      ...(isKey ? { apiKey: value.trim() } : { url: completeWebAddress(value) }),
    });
    setIsMalformed(!server);
    if (server) save.mutate({ server });
  };
  const failure = save.data?.failure;
  const error = isMalformed
    ? t(`webSearch.${provider}.malformed`)
    : failure && describeFailure(provider, failure);
  return (
    <form className="px-4 py-3" noValidate onSubmit={submit}>
      <div className="flex items-start gap-2">
        <div className="flex-1">
          <TextField
            label={t(`webSearch.${provider}.field`)}
            type={isKey ? 'password' : 'url'}
            autoComplete="off"
            spellCheck={false}
            value={value}
            error={error}
            onChange={({ target }) => setValue(target.value)}
          />
        </div>
        <Button type="submit" kind="primary" className="mt-6.5" isBusy={save.isPending}>
          {t('webSearch.save')}
        </Button>
      </div>
      {isKey ? (
        <GetKeyButton name="Brave Search" page={braveKeyPage} className="mt-2" />
      ) : (
        <p className="mt-2 text-small text-muted">{t('webSearch.searxng.help')}</p>
      )}
    </form>
  );
}

function describeFailure(provider: Provider, failure: SearchFailure): string {
  if (failure === 'refused') return t(`webSearch.${provider}.refused`);
  return t(`webSearch.failure.${failure}`);
}
