import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import type { SelectiveTarget } from '#shared/data-import/selective-requests.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSelectivePlan } from './create-plan.ts';
import { SelectivePreview } from './preview.ts';
import { SelectiveMigrationReview } from './review.ts';
import {
  assertProfileSharedTargets,
  resolveProfileSharedDirectories,
} from './shared-directories.ts';
import {
  buildSelectiveSourceGraph,
  linkedTasks,
  resolveSelectiveTaskSourceChats,
} from './source-graph.ts';
import type { SourceInventory } from './source-inventory.ts';
import { readTargets } from './targets.ts';

const [me, company] = ['me', 'company'].map((name) => testIdentityScope(name).identityKey) as [
  string,
  string,
];
const noFilters = { keyword: '', projectId: null, from: null, to: null };

function inventoryOf({
  chats = {},
  tasks = {},
  runs = [],
  appExecutions,
}: {
  chats?: Record<string, Partial<SourceInventory['chats'][number]>>;
  tasks?: Record<string, Partial<SourceInventory['tasks'][number]>>;
  /** Pairs of a task and the chat of its run. */
  runs?: [taskId: string, chatId: string][];
  appExecutions?: SourceInventory['appExecutions'];
}): SourceInventory {
  const entry = {
    sessionNamespace: 'standard',
    projectId: null,
    localProjectId: null,
    updatedAt: 1,
    isDeleted: false,
  };
  return {
    chats: Object.entries(chats).map(([id, fields]) => ({
      id,
      name: id,
      ...entry,
      isIm: false,
      isCron: false,
      isArchived: false,
      parentChatId: null,
      ...fields,
    })),
    tasks: Object.entries(tasks).map(([id, fields]) => ({
      id,
      name: id,
      ...entry,
      sourceChatId: null,
      sourceSubChatId: null,
      ...fields,
    })),
    subChats: Object.keys(chats).map((id) => ({ id: `sub-${id}`, chatId: id })),
    runs: runs.map(([taskId, chatId]) => ({ taskId, chatId: null, subChatId: `sub-${chatId}` })),
    projectNames: new Map(),
    appExecutions,
  };
}

function openPreview(inventory: SourceInventory, names: string[] = ['me', 'company']) {
  const keys: Record<string, string> = { me, company };
  const targets = names.map((targetRef) => ({ targetRef, identityKey: keys[targetRef]! }));
  return new SelectivePreview({
    source: { graph: buildSelectiveSourceGraph('source', inventory), inventory, extensions: null },
    targets: readTargets({ claimantIdentityKey: me, targets }),
    targetViews: names.map((targetRef) => ({ targetRef }) as SelectiveTarget),
    modeName: () => undefined,
  });
}

const facts = { sourceId: '4b3f9a52-66f0-4f05-9c0e-0d1f5a1b2c3d', accountRef: 'me', cutoverAt: 1 };
const ownersOf = (entries: readonly { id: string; identityKey: string }[]) =>
  Object.fromEntries(
    entries.map(({ id, identityKey }) => [id, identityKey === me ? 'me' : 'company']),
  );

it('accepts the identities of one person as targets', () => {
  const read = (...targets: [targetRef: string, identityKey: string][]) =>
    readTargets({
      claimantIdentityKey: me,
      targets: targets.map(([targetRef, identityKey]) => ({ targetRef, identityKey })),
    });
  expect(read(['a', me], ['b', me]).digest).toBe(read(['b', me], ['a', me]).digest);
  expect(() => read(['a', me], ['a', company])).toThrow('SELECTIVE_TARGETS_INVALID');
  expect(() => read(['b', company])).toThrow('SELECTIVE_TARGETS_INVALID');
  const elsewhere = me.replace('"test"', '"other"');
  expect(() => read(['a', me], ['b', elsewhere])).toThrow('SELECTIVE_TARGET_AUTHORITY_MISMATCH');
});

describe('scheduled tasks', () => {
  const chats = { created: {}, other: {}, run1: {}, run2: {}, channel: { isIm: true } };
  const tasks = {
    one: { sourceChatId: 'created' },
    two: {},
    three: { sourceChatId: 'other' },
    alone: { sourceChatId: 'other' },
    lost: { sourceChatId: 'deleted' },
  };
  const runs: [string, string][] = [
    ['one', 'run1'],
    ['two', 'run1'],
    ['two', 'run2'],
    ['three', 'run2'],
  ];

  it('belong together if their runs share a chat', () => {
    const graph = buildSelectiveSourceGraph('source', inventoryOf({ chats, tasks, runs }));
    const together = ['created', 'other'];
    expect(Object.fromEntries(resolveSelectiveTaskSourceChats(graph))).toEqual({
      one: together,
      two: together,
      three: together,
      alone: ['other'],
    });
    expect(linkedTasks(graph, 'three')).toEqual(['one', 'three', 'two']);
    expect(linkedTasks(graph, 'alone')).toEqual(['alone']);
    const strangers = { ...graph, tasks: graph.tasks.slice(1) };
    expect(() => resolveSelectiveTaskSourceChats(strangers)).toThrow('PARENT_MISSING');
  });

  it('take the chats in which applications carried them out with them', () => {
    const appExecutions = [
      { taskId: 'alone', chatId: 'run1' },
      { taskId: 'alone', chatId: 'run1' },
      { taskId: 'alone', chatId: 'channel' },
      { taskId: 'nobody', chatId: 'run1' },
    ];
    const graph = buildSelectiveSourceGraph('source', inventoryOf({ chats, tasks, appExecutions }));
    expect(graph.appExecutions).toEqual([appExecutions[0]]);
    expect(graph.chats.find(({ id }) => id === 'run1')?.kind).toBe('cron');
  });

  it('stay with the chat in which they were created, and their runs with them', () => {
    const preview = openPreview(inventoryOf({ chats, tasks, runs }));
    expect(preview.isComplete).toBe(false);
    preview.setDefault('me');
    preview.assign([{ category: 'chats', id: 'other' }], 'company');
    const first = createSelectivePlan(preview, facts);
    expect(ownersOf(first.tasks)).toMatchObject({ one: 'me', alone: 'company', lost: 'me' });

    preview.assign([{ category: 'tasks', id: 'one' }], 'company');
    const plan = createSelectivePlan(preview, facts);
    expect(ownersOf(plan.tasks)).toEqual({
      one: 'company',
      two: 'company',
      three: 'company',
      alone: 'company',
      lost: 'me',
    });
    expect(ownersOf(plan.chats)).toEqual({
      created: 'me',
      other: 'company',
      run1: 'company',
      run2: 'company',
      channel: 'me',
    });
  });
});

describe('a preview', () => {
  const inventory = inventoryOf({
    chats: {
      new: { updatedAt: 3 },
      old: { updatedAt: 2, isArchived: true },
      gone: { isDeleted: true },
      shop: { sessionNamespace: 'ecommerce' },
    },
    tasks: { report: { isDeleted: true } },
  });

  it('lists what can be assigned, and sums up who receives what', async () => {
    const preview = openPreview(inventory);
    preview.setDefault('me');
    preview.assign([{ category: 'chats', id: 'new' }], 'company');
    const list = (target: string | null, keyword = '') =>
      preview.page('all', 0, { ...noFilters, keyword }, target).items.map(({ id }) => id);
    expect([list(null), list('company'), list(null, 'OL')]).toEqual([
      ['new', 'old', 'shop'],
      ['new'],
      ['old'],
    ]);
    expect(preview.view().groups.map(({ counts }) => counts.chats)).toEqual([2, 1]);
    const review = new SelectiveMigrationReview({ refreshForConfirmation: async () => preview });
    expect(await review.review(preview.id)).toMatchObject({
      memoryCopies: 2,
      distribution: [
        { targetRef: 'me', chats: 2, tasks: 0, archivedChats: 2, deletedTasks: 1 },
        { targetRef: 'company', chats: 1, archivedChats: 0, deletedTasks: 0 },
      ],
    });
  });

  it('needs no choice if there is one account, and keeps the choices of an earlier draft', () => {
    expect(openPreview(inventory, ['me']).isComplete).toBe(true);
    const draft = openPreview(inventory);
    draft.setDefault('company');
    draft.assign([{ category: 'chats', id: 'new' }], 'me');
    const next = openPreview(inventory);
    next.restore(draft);
    expect([next.targetOf('chats', 'new'), next.targetOf('chats', 'old')]).toEqual([
      'me',
      'company',
    ]);
    const without = openPreview(inventory, ['me']);
    without.restore(draft);
    expect(without.targetOf('chats', 'old')).toBe('me');
    expect(() => without.setDefault('company')).toThrow('SELECTIVE_TARGETS_CHANGED');
  });
});

it('keeps the directories that the product shares out of the way of a migration', () => {
  const home = temporaryDirectory();
  const source = { userData: path.join(home, 'data'), sdkRoot: path.join(home, 'agent') };
  const target = { ...source, sdkRoot: path.join(source.sdkRoot, 'v2/1') };
  mkdirSync(target.sdkRoot, { recursive: true });
  const declare = (...paths: string[]) =>
    paths.map((name) => ({ root: 'sdkRoot' as const, path: name }));
  const [shared] = resolveProfileSharedDirectories(source, declare('shared/'));
  expect(shared?.directory).toBe(path.join(source.sdkRoot, 'shared/'));
  for (const paths of [
    ['a', 'a/b'],
    ['a', './a'],
  ]) {
    expect(() => resolveProfileSharedDirectories(source, declare(...paths))).toThrow('OVERLAP');
  }
  expect(() => resolveProfileSharedDirectories(source, declare('../data'))).toThrow('PATH_INVALID');
  symlinkSync(target.sdkRoot, path.join(source.sdkRoot, 'link'));
  assertProfileSharedTargets(source, source, declare('link'));
  assertProfileSharedTargets(source, target, declare('shared'));
  expect(() => assertProfileSharedTargets(source, target, declare('link/new'))).toThrow(
    'CLAIM_PROFILE_SHARED_TARGET_OVERLAP',
  );
});
