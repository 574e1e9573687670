import { screen, waitFor, within } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { describeAppAccess } from '#shared/apps/access.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type {
  AppAuthorization,
  AuthorizationView,
  InstallDecision,
  InstallOperation,
} from '#shared/apps/open-platform.ts';
import { BatchRemovalDialog, removeApps } from './batch-removal.tsx';
import { AppInstallAuthorizationFlow, type FlowSnapshot } from './install-flow.ts';
import { listedScopes, useOpenPlatformFlow } from './use-open-platform.tsx';
import { WebApps } from './web-apps.tsx';

const operationId = '11111111-1111-4111-8111-111111111111';
const target = { appId: 'expenses', name: 'Expenses' };
const scope = { scope_code: 'profile.read', name: 'Your name', description: '', granted: false };
const files = { ...scope, scope_code: 'files.read', name: '' };

const asked: AppAuthorization = {
  authorization_state: 'none',
  revision: '1',
  scopes: [scope],
  configured_scopes: ['profile.read'],
};
const granted: AppAuthorization = {
  ...asked,
  authorization_state: 'complete',
  scopes: [{ ...scope, granted: true }],
};

const website = { mode: 'web', url: 'https://expenses.example' } as const;
const pack = {
  mode: 'package',
  manifest: JSON.stringify({ permissions: ['packages.manage'] }),
  package_version: '1.0.0',
  package_sha256: '',
} as const;

/** A main process that answers at once. The test changes what it answers, and sees what it was asked. */
function createMainProcess(
  change: {
    authorization?: AppAuthorization;
    decision?: InstallDecision;
    launch?: InstallOperation['detail']['launch'];
  } = {},
) {
  const calls: string[] = [];
  const cancelled: object[] = [];
  const { authorization = asked, decision = { action: 'install' }, launch = website } = change;
  const view = (state: AuthorizationView['state'], more: object = {}): AuthorizationView => ({
    operationId,
    action: 'approve',
    state,
    authorization,
    canRetry: false,
    executionUncertain: false,
    ...more,
  });
  const installation = (state: InstallOperation['state'], more: object = {}): InstallOperation => ({
    operationId,
    decision,
    detail: {
      app: { manifest_app_id: 'com.example.expenses' },
      launch,
    } as InstallOperation['detail'],
    state,
    warnings: [],
    ...more,
  });
  const answers = {
    prepare: () => installation('confirm'),
    start: () => installation('downloading'),
    installed: () => installation('succeeded'),
    begin: () => view('loading'),
    get: () => view('confirmation'),
    approve: () => view('succeeded', { authorization: granted }),
    revoke: () => view('succeeded'),
    cancel: (): object => ({ isInstalled: false, warnings: [] }),
    retry: () => view('succeeded', { authorization: granted }),
  };
  type Name = keyof typeof answers;
  const answer = (name: Name) => async (): Promise<never> => {
    calls.push(name);
    return answers[name]() as never;
  };
  const procedures: TestProcedures = {
    'openPlatformApps.prepare': answer('prepare'),
    'openPlatformApps.start': answer('start'),
    'openPlatformApps.get': answer('installed'),
    'openPlatformApps.cancel': answer('cancel'),
    'appAuthorization.begin': answer('begin'),
    'appAuthorization.get': answer('get'),
    'appAuthorization.approve': answer('approve'),
    'appAuthorization.revoke': answer('revoke'),
    'appAuthorization.retry': answer('retry'),
  };
  const rpc = {
    openPlatformApps: {
      prepare: { mutate: answer('prepare') },
      start: { mutate: answer('start') },
      get: { query: answer('installed') },
      cancel: {
        mutate(request: object) {
          cancelled.push(request);
          return answer('cancel')();
        },
      },
    },
    appAuthorization: {
      begin: { mutate: answer('begin') },
      get: { query: answer('get') },
      approve: { mutate: answer('approve') },
      revoke: { mutate: answer('revoke') },
      retry: { mutate: answer('retry') },
    },
  };
  const flow = new AppInstallAuthorizationFlow(rpc as never, {
    authorizationPollMs: 1,
    authorizationTimeoutMs: 30,
    installationPollMs: 1,
  });
  const shown: string[] = [];
  flow.onChanged(() => {
    const { state, dialogVisible } = flow.read() ?? {};
    if (state) shown.push(dialogVisible ? `[${state}]` : state);
  });
  return { calls, cancelled, answers, procedures, flow, shown, view, installation };
}

it('asks for consent only if there is something to consent to', async () => {
  const consent = createMainProcess();
  await consent.flow.begin(target);
  expect(consent.shown).toEqual(['loading', '[confirmation]']);
  await consent.flow.confirm();
  expect(consent.shown.at(-1)).toBe('[succeeded]');
  expect(consent.calls).toEqual(['prepare', 'begin', 'get', 'approve', 'start', 'installed']);

  const known = createMainProcess({ authorization: granted });
  await known.flow.begin(target);
  expect(known.shown).toEqual(['loading', 'working', 'working', 'succeeded']);
  expect(known.calls).not.toContain('approve');

  const empty = { ...asked, scopes: [], configured_scopes: [] };
  const quiet = createMainProcess({ authorization: empty });
  await quiet.flow.begin(target);
  expect(quiet.calls).toContain('approve');
  expect(quiet.shown.at(-1)).toBe('succeeded');

  // A package has to be read about, even if it wants nothing of the account.
  const unread = createMainProcess({ authorization: empty, launch: pack });
  await unread.flow.begin(target);
  expect(unread.shown.at(-1)).toBe('[confirmation]');
  const update = createMainProcess({
    authorization: granted,
    launch: pack,
    decision: { action: 'update' },
  });
  const installed = describeAppAccess(JSON.parse(pack.manifest));
  await update.flow.begin({ ...target, known: installed });
  expect(update.shown.at(-1)).toBe('succeeded');

  const replacing = createMainProcess({ authorization: granted, decision: { action: 'replace' } });
  await replacing.flow.begin(target);
  expect(replacing.shown.at(-1)).toBe('[confirmation]');
});

it('says why nothing can be installed, and goes on after what nobody knows', async () => {
  const blocked = createMainProcess({
    decision: { action: 'blocked', reason: 'installation_source_conflict' },
  });
  await blocked.flow.begin(target);
  expect(blocked.flow.read()).toMatchObject({
    state: 'failed',
    error: 'installation_source_conflict',
  });

  const { flow, answers, view, calls } = createMainProcess();
  answers.get = () => view('submitting');
  await flow.begin(target);
  expect(flow.read()).toMatchObject({ state: 'failed', error: 'request_timeout' });
  answers.get = () => view('confirmation');
  await flow.retry();
  expect(flow.read()?.state).toBe('confirmation');

  const uncertain = { error: 'http_error', executionUncertain: true, canRetry: true };
  answers.approve = () => view('failed', uncertain);
  await flow.confirm();
  expect(flow.read()).toMatchObject({ state: 'unknown', error: 'http_error' });
  calls.length = 0;
  await flow.begin(target);
  expect(calls).toEqual([]);
  answers.get = () => view('failed', uncertain);
  await flow.retry();
  expect(calls).toEqual(['get', 'retry', 'start', 'installed']);
  expect(flow.read()?.state).toBe('succeeded');
});

it('lets only one attempt run, and forgets one that was closed', async () => {
  const { flow, answers, calls, view } = createMainProcess();
  await flow.begin(target);
  let finish = (_view: AuthorizationView): void => {};
  answers.approve = () => new Promise((resolve) => (finish = resolve)) as never;
  const running = flow.confirm();
  await vi.waitFor(() => expect(calls).toContain('approve'));
  calls.length = 0;
  await flow.begin(target);
  await flow.begin({ appId: 'other', name: 'Other' });
  await flow.retry();
  expect(calls).toEqual([]);
  flow.close();
  finish(view('succeeded'));
  await running;
  expect(flow.read()).toBeUndefined();
  expect(calls).toEqual([]);
});

it('lets an installed application use the account again, once there is nothing to withdraw', async () => {
  const { flow, answers, calls, view } = createMainProcess();
  answers.begin = () => {
    answers.begin = () => view('confirmation');
    return view('succeeded');
  };
  await flow.begin(target, 'revoke');
  expect(flow.read()).toMatchObject({ mode: 'allow', state: 'confirmation' });
  await flow.confirm();
  expect(flow.read()?.state).toBe('succeeded');
  expect(calls).toEqual(['begin', 'begin', 'approve']);
});

it('ends what it has begun when the user gives up', async () => {
  const { flow, answers, cancelled, calls, installation, view } = createMainProcess();
  const begun = { appId: 'expenses', operationId };
  await flow.begin(target);
  await flow.cancel();
  expect(cancelled.pop()).toEqual({ ...begun, withdraws: false });

  answers.installed = () => installation('downloading');
  await flow.begin(target);
  void flow.confirm();
  await vi.waitFor(() => expect(calls).toContain('installed'));
  await flow.cancel();
  // The application must not keep an access that the user sees nowhere.
  expect(cancelled.pop()).toEqual({ ...begun, withdraws: true });

  let finish = (_view: AuthorizationView): void => {};
  answers.approve = () => new Promise((resolve) => (finish = resolve)) as never;
  await flow.begin(target);
  calls.length = 0;
  void flow.confirm();
  await vi.waitFor(() => expect(calls).toContain('approve'));
  const cancelling = flow.cancel();
  expect(flow.read()).toBeUndefined();
  finish(view('succeeded'));
  await cancelling;
  expect(calls).toEqual(['approve', 'cancel']);
  expect(cancelled.pop()).toEqual({ ...begun, withdraws: true });
});

it('lists only new scopes, except where all are withdrawn', () => {
  const scopes = [{ ...scope, granted: true }, files];
  const authorization = { authorization: { ...asked, scopes, authorization_state: 'partial' } };
  const list = (mode: FlowSnapshot['mode']) =>
    listedScopes({ mode, authorization: authorization as AuthorizationView })?.length;
  expect([list('install'), list('revoke')]).toEqual([1, 2]);
});

function Screen() {
  const flow = useOpenPlatformFlow();
  return (
    <>
      <button onClick={() => flow.begin(target)}>Install</button>
      <button onClick={() => flow.begin(target, 'revoke')}>Revoke</button>
      {flow.dialog}
    </>
  );
}

it('shows what the application asks for, and a package that has to be checked', async () => {
  const main = createMainProcess({ authorization: { ...asked, scopes: [scope, files] } });
  const { user } = await renderScreen(<Screen />, main.procedures);
  await user.click(screen.getByText('Install'));
  const dialog = await screen.findByRole('dialog', { name: 'Let “Expenses” use your account?' });
  expect(
    within(dialog)
      .getAllByRole('listitem')
      .map((item) => item.textContent),
  ).toEqual(['Your name', 'files.read']);
  const manifest = { permissions: ['packages.manage'] };
  main.answers.start = () => main.installation('manifest_confirmation', { manifest });
  await user.click(within(dialog).getByText('Allow and install'));
  await screen.findByText('Install and remove other apps');
  main.answers.start = () => main.installation('failed', { error: 'package_changed' });
  await user.click(screen.getByText('Install anyway'));
  expect((await screen.findByRole('alert')).textContent).toMatch(/changed in the meantime/);
  await user.click(screen.getByText('Close', { selector: 'button' }));

  await user.click(screen.getByText('Revoke'));
  await screen.findByText('Your name');
  await user.click(await screen.findByText('Withdraw'));
  await screen.findByText('“Expenses” can no longer use your account');
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('lists web applications, and says if their access could not be withdrawn', async () => {
  const app = { appId: 'wiki', name: 'Wiki', url: 'https://wiki.example/start', revision: '1' };
  const removed: unknown[] = [];
  const { user } = await renderScreen(<WebApps />, {
    'openPlatformApps.listWeb': () => (removed.length > 0 ? [] : [app]),
    'openPlatformApps.removeWeb': (input) => {
      removed.push(input);
      return { warnings: ['authorization-revocation-pending'] };
    },
  });
  await screen.findByText('wiki.example');
  await user.click(screen.getByText('Remove'));
  await user.click(within(await screen.findByRole('alertdialog')).getByText('Remove'));
  await screen.findByText(/could not be told/);
  await waitFor(() => expect(screen.queryByText('wiki.example')).toBeNull());
  expect(removed).toEqual([{ appId: 'wiki', revision: '1' }]);
});

it('removes several applications, except those that have changed since they were chosen', async () => {
  const removed: string[] = [];
  const manage = (key: string, more: object = {}) => ({
    key,
    name: key,
    management: {
      identity: '1',
      disabled: false,
      remove: async () => {
        removed.push(key);
        return key !== 'refused';
      },
      ...more,
    },
  });
  const fail = async (): Promise<boolean> => {
    throw new Error('offline');
  };
  const chosen = [manage('a'), manage('changed'), manage('refused'), manage('broken'), manage('b')];
  const current = new Map(chosen.map(({ key, management }) => [key, management]));
  current.set('changed', manage('changed', { identity: '2' }).management);
  current.set('broken', manage('broken', { remove: fail }).management);
  const results = await removeApps(
    chosen,
    (key) => current.get(key),
    () => true,
  );
  expect(results.map(({ id, status }) => `${id} ${status}`)).toEqual([
    'a success',
    'changed error',
    'refused error',
    'broken error',
    'b success',
  ]);
  expect(
    await removeApps(
      chosen,
      () => undefined,
      () => false,
    ),
  ).toEqual([]);

  removed.length = 0;
  const onClose = vi.fn<() => void>();
  const apps = [manage('One'), manage('Two'), manage('Part', { disabled: true })];
  const { user } = await renderScreen(<BatchRemovalDialog apps={apps} onClose={onClose} />);
  expect(screen.getByLabelText<HTMLInputElement>('Part').disabled).toBe(true);
  await user.click(screen.getByLabelText('Two'));
  await user.click(screen.getByText('Remove 1 app'));
  await waitFor(() => expect(onClose).toHaveBeenCalled());
  expect(removed).toEqual(['Two']);
});
