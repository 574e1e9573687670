import { CancelledError } from '@tanstack/react-query';
import { renderHook } from '@testing-library/react';
import { TRPCClientError } from '@trpc/client';
import { describe, expect, it, vi } from 'vitest';
import { lookupLocalizedCategoryLabel } from './category-label.ts';
import { useEnterpriseTabFirst, useSettledRef } from './enterprise-tab.ts';
import { downloadFailureText, extensionFailureText } from './extension-failures.ts';
import { InstallTrace } from './install-trace.ts';
import { runListRefresh } from './list-refresh.ts';
import { mergeMarketLists, mergePriorityMarketLists } from './market-lists.ts';
import { countVisibleMarkets } from './visible-markets.ts';
import { silentLogger } from '#shared/logger.ts';

const stale = () => Promise.reject(new Error('IDENTITY_SCOPE_STALE'));
const broken = () => Promise.reject(new TypeError('Broken'));

function tracing() {
  const info = vi.fn<(message: string, data?: unknown) => void>();
  const deps = { log: { ...silentLogger, info }, now: () => 0 };
  return { info, deps, report: () => info.mock.calls[0]?.[1] };
}

describe('the refresh after an installation', () => {
  it('reports failed lists, but neither cancelled ones nor errors in a result', async () => {
    const { deps, report } = tracing();
    const trace = new InstallTrace(
      { pluginId: 'p', source: 'market', entry: 'card', action: 'install' },
      deps,
    );
    const after = vi.fn<() => Promise<void>>(async () => {});
    const result = await runListRefresh(
      [
        { name: 'a', run: broken },
        { name: 'b', run: () => Promise.reject(new CancelledError()) },
        { name: 'c', run: async () => ({ error: 'shown in the list' }) },
      ],
      { name: 'after', run: after },
      trace,
    );
    trace.finish('success');
    expect(result).toEqual({
      discarded: false,
      failures: [{ operation: 'a', kind: 'failed', errorName: 'TypeError' }],
    });
    expect(after).toHaveBeenCalledOnce();
    expect(report()).toMatchObject({
      phases: { list_refresh: { outcome: 'failure' } },
      steps: [
        { component: 'a', outcome: 'failure' },
        { component: 'b', outcome: 'cancelled' },
        { component: 'c', outcome: 'failure' },
        { component: 'after', outcome: 'success', group: 'after_invalidations' },
      ],
    });
  });

  it('is discarded as a whole once the identity has changed', async () => {
    const after = vi.fn<() => Promise<void>>(stale);
    const steps = [
      { name: 'a', run: stale },
      { name: 'b', run: broken },
    ];
    const discarded = { discarded: true, failures: [] };
    expect(await runListRefresh(steps, { name: 'after', run: after })).toEqual(discarded);
    expect(after).not.toHaveBeenCalled();
    expect(await runListRefresh([], { name: 'after', run: after })).toEqual(discarded);
  });
});

describe('lists of markets', () => {
  const market = (id: string, ...items: string[]) => ({
    id,
    items: items.map((item) => ({ id: item })),
  });

  it('keep the place and the items of a market that both have', () => {
    expect(
      mergeMarketLists([market('a', '1', '2'), market('b')], [market('c'), market('a', '3', '1')]),
    ).toEqual([market('a', '1', '2', '3'), market('b'), market('c')]);
  });

  it('put the priority markets first, without the excluded items of the others', () => {
    const base = [market('a', '1', '2'), market('b', '3'), market('c', '4', '5')];
    expect(
      mergePriorityMarketLists(base, [market('c', '5', '6')], [market('b', '3'), market('a', '1')]),
    ).toEqual([market('c', '5', '6', '4'), market('a', '2')]);
  });
});

it.each([
  ['an exact fit needs no overflow control', { containerWidth: 320 }, 3],
  ['the overflow control takes the place of a chip', { containerWidth: 319 }, 2],
  ['a trailing control counts with its gap', { containerWidth: 320, trailingWidth: 10 }, 2],
  ['nothing fits', { containerWidth: 20 }, 0],
])('the row of markets: %s', (_name, widths, count) => {
  const chips = {
    marketWidths: [100, 100, 100],
    overflowWidth: 40,
    trailingWidth: 0,
    gapWidth: 10,
  };
  expect(countVisibleMarkets({ ...chips, ...widths })).toBe(count);
});

it.each([
  ['zh-hk', { 'zh-TW': 'Taiwan', 'zh-MO': 'Macau' }, 'Macau'],
  ['zh-TW', { 'zh-HK': 'Hong Kong', 'zh-Hant': 'Traditional' }, 'Traditional'],
  ['zh-TW', { zh: 'Base' }, undefined],
  ['zh', { 'zh-CN': 'Simplified' }, 'Simplified'],
  ['pt-BR', { 'pt-PT': 'Portugal', pt: 'Base' }, 'Base'],
  ['en', { 'en-US': 'US', 'en-GB': 'GB' }, 'GB'],
  ['ja', { en: 'English' }, undefined],
])('the category label for %s in %j', (language, labels, expected) => {
  expect(lookupLocalizedCategoryLabel(labels as Record<string, string>, language)).toBe(expected);
});

const failure = (message: string, details?: object) =>
  TRPCClientError.from({ error: { message, code: -32603, data: { details } } } as never);

it.each([
  // The detail names a file, not a reason with a text of its own.
  ['SKILL_PACKAGE_INVALID', { reason: 'SKILL.md' }, /^There is no skill in it/],
  ['fetch failed', undefined, /^The download failed/],
  ['Share not found', undefined, /^This link does not work/],
])('explains "%s" to somebody who follows a link', (message, details, text) => {
  const error = failure(message, details);
  expect(downloadFailureText(error, 'extensions.refused.link')).toMatch(text);
});

it('explains why a market has refused a submission', () => {
  const refused = failure('Public skill API returned 400', { reason: 'invalid_category' });
  expect(extensionFailureText(refused, 'failure.unknown')).toMatch(/^The market did not accept/);
});

it.each([
  { opensItem: false, opened: ['enterprise'] },
  { opensItem: true, opened: [] },
])("opens a late organisation's tab, opens an item before: $opensItem", ({ opensItem, opened }) => {
  const tabs: string[] = [];
  const { rerender } = renderHook(
    ({ enterpriseVisible, hasOpened }) =>
      useEnterpriseTabFirst({
        enterpriseVisible,
        serverPriorityEnabled: true,
        enterpriseTab: 'enterprise',
        settledRef: useSettledRef(hasOpened),
        setActiveTab: (tab) => tabs.push(tab),
      }),
    { initialProps: { enterpriseVisible: false, hasOpened: false } },
  );
  rerender({ enterpriseVisible: false, hasOpened: opensItem });
  rerender({ enterpriseVisible: true, hasOpened: opensItem });
  rerender({ enterpriseVisible: true, hasOpened: false });
  expect(tabs).toEqual(opened);
});
