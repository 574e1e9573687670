import { screen, waitFor, within } from '@testing-library/react';
import { renderHook } from '@testing-library/react';
import { TRPCClientError } from '@trpc/client';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { skillCategoryDictionaryQuery } from './market/category-dictionary.ts';
import { resolveMarketSkillInstallState } from './market/install-state.ts';
import {
  resolveSkillMarketPageMode,
  resolveSkillMarketPageView,
} from './organisation/page-mode.ts';
import {
  mapShareDownloadError,
  readErrorDetails,
} from '#renderer/platform/market/share-download-errors.ts';
import { resolveSkillShareIntent } from './add/share-intent.ts';
import { resolveEnterpriseSkillMarketAdapter } from './organisation/market-adapter.ts';
import { buildSkillTabs } from './skill-tabs.ts';
import { useRetainedSubmissionDialog } from './submission/retained-dialog.ts';
import SkillsView from './skills-view.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';

it.each([
  ['Download failed: status 404', 'downloadUnavailable'],
  ['download failed: 1404', 'unknown'],
  ['DOWNLOAD FAILED: the server said 403.', 'downloadExpired'],
  ['SHARE_DOWNLOAD_FAILED:503', 'downloadServerError'],
  ['share_download_failed:503', 'unknown'],
  ['TypeError: fetch failed', 'downloadNetwork'],
  ['ENTERPRISE_MARKET_SKILL_INSTALL_FAILED', 'installFailed'],
])('explains "%s" as %s', (message, failure) => {
  expect(mapShareDownloadError(new Error('Outer', { cause: new Error(message) }))).toBe(failure);
});

it('reads the details of an error from the first level that has any', () => {
  const looping: { cause?: unknown } = {};
  looping.cause = looping;
  expect(readErrorDetails(looping)).toBeUndefined();
  const details = { name: 'report', size: 12, files: ['a'] };
  const inner = { shape: { data: { details } } };
  expect(readErrorDetails({ data: { details: ['a'] }, cause: inner })).toEqual({
    name: 'report',
    size: '12',
  });
});

describe("the organisation's market", () => {
  const iframeConfig = { enterpriseEnabled: true, iframeUrl: 'https://market.test' };
  const prefers = { ...iframeConfig, preferLegacyEnterpriseMarketIframe: true };

  it.each([
    [null, 'available', 'loading'],
    [{ ...prefers, skillCustomEntryMode: 'private_market' as const }, 'unavailable', 'native'],
    [{ ...prefers, enterpriseEnabled: false }, 'unavailable', 'native'],
    [prefers, 'available', 'legacy-iframe'],
    [iframeConfig, 'loading', 'loading'],
    [iframeConfig, 'available', 'native'],
    [iframeConfig, 'unavailable', 'legacy-iframe'],
  ] as const)('with %j and a native market that is %s: %s', (config, status, route) => {
    const request = { iframeConfig: config, nativeEnterpriseStatus: status };
    expect(resolveSkillMarketPageMode(request)).toBe(route);
    expect(resolveSkillMarketPageMode({ ...request, forceNativePage: true })).toBe('native');
  });

  it('shows a recovery, a failure or the native page instead of its web page', () => {
    const request = {
      marketAuthFailed: false,
      workbenchRoute: 'legacy-iframe' as const,
      configLoadFailed: false,
      iframeConfig,
      hasNativeNavRequest: false,
    };
    const kindWith = (change: Partial<Parameters<typeof resolveSkillMarketPageView>[0]>) =>
      resolveSkillMarketPageView({ ...request, ...change }).kind;
    expect(kindWith({})).toBe('legacy-iframe');
    expect(kindWith({ hasNativeNavRequest: true })).toBe('native');
    expect(kindWith({ marketAuthFailed: true })).toBe('auth-recovery');
    expect(kindWith({ workbenchRoute: 'loading' })).toBe('loading');
    expect(kindWith({ workbenchRoute: 'loading', configLoadFailed: true })).toBe('load-error');
  });

  it("accepts only the skill market's own entry", () => {
    const adapter = resolveEnterpriseSkillMarketAdapter();
    expect(() =>
      resolveEnterpriseSkillMarketAdapter(() => ({ ...adapter, id: 'plugins' })),
    ).toThrow('技能企业市场缺少统一入口适配：plugins');
  });
});

it('follows a share of an organisation only with the token of this window', () => {
  const share = { mode: 'share', shareId: 'ent-1' };
  const granted = { ...share, enterpriseInstallToken: 'once' };
  expect(resolveSkillShareIntent(false, granted).type).toBe('defer');
  expect(resolveSkillShareIntent(true, share).type).toBe('reject-enterprise-share');
  expect(resolveSkillShareIntent(true, { ...share, shareId: 'public' }).type).toBe('native');
  expect(resolveSkillShareIntent(true, granted)).toMatchObject({
    pendingShare: { shareId: 'ent-1', installToken: 'once' },
  });
});

it('orders the tabs as the organisation wants', () => {
  const idsOf = (options: Parameters<typeof buildSkillTabs>[0]) =>
    buildSkillTabs(options).map(({ id }) => id);
  expect(idsOf({ showMarket: false })).toEqual(['user']);
  expect(idsOf({ showEnterprise: true })).toEqual(['all', 'enterprise', 'user']);
  expect(idsOf({ showEnterprise: true, enterpriseFirst: true })[0]).toBe('enterprise');
});

it('finds the installed copy of a market skill by itself only without isolated identities', () => {
  const skill = { id: '7', name: 'report', version: '1.10' };
  const installed = [{ folderName: 'my-report', name: 'report', version: '1.9' }];
  expect(resolveMarketSkillInstallState(skill, installed, false)).toMatchObject({
    installFolderName: 'my-report',
    hasUpdate: true,
  });
  expect(resolveMarketSkillInstallState(skill, installed, true).installed).toBeUndefined();
});

describe('the categories of the market', () => {
  const answer = (sourceKey: string) => {
    const query = async () => ({ sourceKey, categories: [] });
    const skills = { getMarketCategoryDictionary: { query } };
    return skillCategoryDictionaryQuery({ skills } as never, 'law');
  };

  it('are never those of another industry', async () => {
    await expect(answer('law').queryFn({})).resolves.toMatchObject({ sourceKey: 'law' });
    await expect(answer('').queryFn({})).rejects.toThrow('source changed');
  });

  it('are asked for again only after a failure that may pass', () => {
    const { retry, retryDelay } = answer('law');
    const failure = (httpStatus: number) =>
      TRPCClientError.from({ error: { message: '', code: -32603, data: { httpStatus } } } as never);
    expect([0, 1, 2].map((count) => retry(count, failure(503)))).toEqual([true, true, false]);
    expect(retry(0, failure(404))).toBe(false);
    expect(retry(0, new Error('IDENTITY_SCOPE_STALE'))).toBe(false);
    expect([0, 1].map(retryDelay)).toEqual([1000, 2000]);
  });
});

it('keeps the content of a submission that is closing, but does not submit it', () => {
  const model = (open: boolean, content: string) => ({
    open,
    disabled: false,
    onOpenChange: () => {},
    onSubmit: () => {},
    content,
  });
  const { result, rerender } = renderHook(useRetainedSubmissionDialog<string>, {
    initialProps: { enterprise: model(false, ''), public: model(false, '') },
  });
  expect(result.current).toBeUndefined();
  rerender({ enterprise: model(true, 'draft'), public: model(false, '') });
  expect(result.current).toMatchObject({ open: true, target: 'enterprise' });
  rerender({ enterprise: model(false, ''), public: model(false, '') });
  expect(result.current).toMatchObject({ open: false, disabled: true, content: 'draft' });
});

describe('the screen', () => {
  const header = { disabled: false, userInvocable: true, description: 'Writes reports. For Ann.' };
  const card = {
    id: 'm1',
    name: 'minutes',
    description: 'Writes minutes',
    version: '1.0.0',
    tags: [],
    installed: false,
    hasUpdate: false,
  };
  const procedures: TestProcedures = {
    'skills.list': () => [
      { ...header, name: 'report', folderName: 'report', path: '/r', source: 'user' },
    ],
    'skills.listBuiltin': () => [],
    'skills.checkVersions': () => ({ versions: {}, not_found: [] }),
    'skills.getAnnouncements': () => ({ items: [] }),
    'skills.getMarketCategoryDictionary': () => ({ sourceKey: '', categories: [] }),
    'skills.listMySubmissions': () => ({ submissions: [] }),
    'skills.listMarket': () => ({ skills: [card], totalSize: 1, currentPage: 1, pageSize: 30 }),
    'plugins.listPluginSkills': () => [],
    'marketplace.capabilitySettings': () => ({
      skill: {
        publicMarketVisible: true,
        personalUploadEnabled: true,
        teamSubmissionEnabled: false,
      },
    }),
    'marketplace.enterpriseBootstrap': () => ({ eligible: false }),
    'marketplace.marketFrames': () => ({}),
  };

  beforeEach(() => {
    window.location.hash = '';
    localStorage.clear();
  });

  it('installs a skill of the market, and takes the mark back if that fails', async () => {
    let answer = (): Promise<never> => Promise.reject(new Error('SKILL_DIR_IN_USE: minutes'));
    const install = vi.fn<() => Promise<never>>(() => answer());
    const { user } = await renderScreen(<SkillsView view={{ type: 'skills', tab: 'all' }} />, {
      ...procedures,
      'skills.installMarket': install,
    });
    const installButton = () => screen.findByRole('button', { name: 'Install minutes' });
    await user.click(await installButton());
    await screen.findByText(/being used right now/);
    await installButton();
    answer = async () => ({ success: true, version: '1.0.0' }) as never;
    await user.click(await installButton());
    await screen.findByText('“minutes” is installed');
    expect(install).toHaveBeenCalledTimes(2);
  });

  it('asks before an update replaces a skill that the user has changed', async () => {
    const update = vi.fn<(input: unknown) => Promise<never>>(async (input) => {
      if (!(input as { replacesEdits?: boolean }).replacesEdits) throw new Error('SKILL_EDITED');
      return { success: true, version: '2.0.0' } as never;
    });
    const edited = { ...card, installed: true, hasUpdate: true, installFolderName: 'minutes' };
    const { user } = await renderScreen(<SkillsView view={{ type: 'skills', tab: 'all' }} />, {
      ...procedures,
      'skills.listMarket': () => ({ skills: [edited], totalSize: 1, currentPage: 1, pageSize: 30 }),
      'skills.updateMarket': update,
    });
    const updateButton = () => screen.findByRole('button', { name: 'Update minutes' });
    await user.click(await updateButton());
    await user.click(within(await screen.findByRole('alertdialog')).getByText('Cancel'));
    expect(update).toHaveBeenCalledTimes(1);
    await user.click(await updateButton());
    await user.click(within(await screen.findByRole('alertdialog')).getByText('Replace'));
    await screen.findByText('“minutes” is up to date');
  });

  it('says that the installed skills could not be loaded, and tries again', async () => {
    let list = (): Promise<never> => Promise.reject(new Error('disk'));
    const { user } = await renderScreen(<SkillsView view={{ type: 'skills', tab: 'user' }} />, {
      ...procedures,
      'skills.list': () => list(),
    });
    const retry = await screen.findByRole('button', { name: 'Try again' });
    expect(screen.queryByText('My skills')).toBeNull();
    list = async () => [] as never;
    await user.click(retry);
    await screen.findByText('My skills');
  });

  it('lists a skill that the user has written in another window', async () => {
    let name = 'report';
    await renderScreen(<SkillsView view={{ type: 'skills', tab: 'user' }} />, {
      ...procedures,
      'skills.list': () => [{ ...header, name, folderName: name, path: '/r', source: 'user' }],
    });
    await screen.findByRole('switch', { name: 'report' });
    name = 'minutes';
    window.dispatchEvent(new Event('visibilitychange'));
    await expect(screen.findByRole('switch', { name: 'minutes' })).resolves.toBeDefined();
  });

  it("shows the new version of the organisation's skill once it is updated", async () => {
    let version = '1.0.0';
    let isLocked = true;
    const policy = { ...header, name: 'policy', folderName: 'policy', source: 'user' } as const;
    const { user } = await renderScreen(
      <SkillsView view={{ type: 'skills', source: 'installed', id: 'policy' }} />,
      {
        ...procedures,
        'skills.list': () => [
          { ...policy, version, marketSkillId: 'p1', installSource: 'enterprise-market' },
        ],
        'skills.getSkillDetail': () => ({ ...policy, version, markdown: '', examples: [] }),
        'marketplace.getEnterpriseSkillDetail': () => ({
          name: 'policy',
          item: { id: 'p1', name: 'policy', version: '2.0.0' },
        }),
        'marketplace.installEnterpriseSkill': () => {
          if (isLocked) throw new Error('MANAGED_RESOURCE_LOCKED');
          version = '2.0.0';
          return { success: true, folderName: 'policy', version };
        },
      },
    );
    await user.click(await screen.findByRole('button', { name: 'Update' }));
    await screen.findByText(/^Your organisation requires it/);
    isLocked = false;
    await user.click(await screen.findByRole('button', { name: 'Update' }));
    await expect(screen.findByText(/version 2\.0\.0/)).resolves.toBeDefined();
    await user.click(screen.getByRole('button', { name: 'More options for policy' }));
    const entries = (await screen.findAllByRole('menuitem')).map((entry) => entry.textContent);
    expect(entries).toEqual(['Remove…']);
  });

  it('does not name the market as the provider of a skill that somebody has shared', async () => {
    const shared = { ...header, name: 'pdf', folderName: 'pdf', source: 'user' } as const;
    await renderScreen(<SkillsView view={{ type: 'skills', source: 'installed', id: 'pdf' }} />, {
      ...procedures,
      'skills.list': () => [{ ...shared, marketSkillId: 'm2', installMethod: 'share' }],
      'skills.getSkillDetail': () => ({ ...shared, markdown: '', examples: [] }),
    });
    await expect(screen.findByText('user installed')).resolves.toBeDefined();
  });

  it('starts a task with an example of an installed skill', async () => {
    const start = vi.fn<(text?: string) => void>();
    onTestFinished(commandRegistry.register(RENDERER_COMMANDS.TASK_NEW, start));
    const examples = [{ id: 'e', title: 'Monthly', description: 'The last month', prompt: 'May' }];
    const { user } = await renderScreen(
      <SkillsView view={{ type: 'skills', source: 'installed', id: 'report' }} />,
      {
        ...procedures,
        'skills.getSkillDetail': () => ({
          ...header,
          name: 'report',
          folderName: 'report',
          source: 'user',
          markdown: '# Steps',
          examples,
        }),
      },
    );
    await screen.findByRole('button', { name: /Monthly/ });
    await user.click(screen.getByRole('button', { name: 'Use' }));
    const dialog = await screen.findByRole('dialog');
    const confirm = within(dialog).getByRole('button', { name: 'Continue' });
    expect(confirm).toHaveProperty('disabled', true);
    await user.click(within(dialog).getByRole('radio', { name: 'Monthly' }));
    await user.click(confirm);
    await waitFor(() => expect(start).toHaveBeenCalledWith('@[skill:report] May'));
  });
});
