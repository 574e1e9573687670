import { useMutation, useQuery } from '@tanstack/react-query';
import { screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { Button } from '#renderer/platform/design/button.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import { renderPage } from '#renderer/test/render-page.tsx';
import { testIdentityScope } from '#test/identity.ts';
import { readFailureCode } from './error-classifiers.ts';
import { createRpcApi } from './rpc-api.ts';
import { useSubscription } from './use-subscription.ts';

it('feeds the query cache and says when a change failed', async () => {
  let version = '1.0';
  function About() {
    const { openRpc } = usePageServices();
    const info = useQuery(openRpc.app.info.queryOptions());
    const signOut = useMutation(openRpc.auth.logout.mutationOptions());
    return <Button onClick={() => signOut.mutate()}>{info.data?.version}</Button>;
  }
  const { queryClient, openRpc, user } = await renderPage(<About />, {
    'app.info': () => ({ version, language: 'en' }),
    'auth.logout': () => Promise.reject(new Error('IDENTITY_AUTHORIZATION_PAUSED')),
  });
  await screen.findByText('1.0');
  version = '1.1';
  await queryClient.invalidateQueries(openRpc.app.info.queryFilter());
  await user.click(await screen.findByText('1.1'));
  expect(await screen.findByText(/Renewing your session/)).toBeTruthy();
});

it('drops the answers of an identity that has gone', async () => {
  let answer = (_info: object): void => {};
  const calls = vi.fn<(scope: unknown) => void>();
  const clients = connectTestProcedures({
    'app.info': (_input, { expectedScope }) => {
      calls(expectedScope);
      return new Promise((resolve) => (answer = resolve));
    },
  });
  let isCurrent = true;
  const scope = testIdentityScope('ann');
  const rpc = createRpcApi(
    clients.bindIdentityClient(scope, () => isCurrent),
    scope.activationId,
  );
  const pending = rpc.app.info.query().catch(readFailureCode);
  await waitFor(() => expect(calls).toHaveBeenCalledExactlyOnceWith(scope));
  isCurrent = false;
  answer({ version: '1', language: 'en' });
  expect(await pending).toBe('IDENTITY_SCOPE_STALE');
  expect(await rpc.app.info.query().catch(readFailureCode)).toBe('IDENTITY_SCOPE_STALE');
  expect(calls).toHaveBeenCalledOnce();
});

it('hears a subscription while it is shown', async () => {
  const heard = vi.fn<(services: string[]) => void>();
  function Services() {
    const { openRpc } = usePageServices();
    useSubscription(openRpc.app.services, undefined, { onData: heard });
    return null;
  }
  await renderPage(<Services />, {
    async *'app.services'() {
      yield ['database'];
      yield ['database', 'network'];
    },
  });
  await waitFor(() =>
    expect(heard.mock.calls).toEqual([[['database']], [['database', 'network']]]),
  );
});
