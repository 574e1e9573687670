import type { Page, Sender } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { expect, test } from 'vitest';
import { openAddress } from '../browser-operations.ts';
import { createTestBrowser } from '../test/test-browser.ts';
import {
  captureStandardWebCloudDraftSource,
  captureStandardWebCloudSource,
  type CloudTaskSources,
} from './task-source.ts';

const scope = { runtimeId: 'r', generation: 1 };

function createSender() {
  const unloaded = new Emitter<{ documentId: string }>();
  const page = { id: 7, onUnloaded: unloaded.on, onCrashed: () => () => {} } as unknown as Page;
  const sender = { page, isCurrent: true, window: { isClosed: false } };
  return { sender: sender as unknown as Sender & { isCurrent: boolean }, page, unloaded };
}

test('a page gets the events of its cloud task while the task and the page are current', () => {
  const { sender } = createSender();
  let sink: Parameters<CloudTaskSources['subscribeAgentEvents']>[2] | undefined;
  const captured = { assertCurrent: () => {}, subscribe: () => () => {}, isActive: () => true };
  let tasks: CloudTaskSources | undefined = {
    captureTaskSource: () => captured,
    subscribeAgentEvents: (_owner, _task, next) => {
      sink = next;
      return () => {};
    },
    bindCloudMessages: () => () => {},
  };
  const source = captureStandardWebCloudSource(sender, { scope, taskId: 't' }, () => tasks);
  const seen: unknown[] = [];
  source.subscribeAgentEvents({
    assertCurrent: () => {},
    event: (event) => seen.push(event),
    error: (reason) => seen.push(reason),
  });
  sink?.event('started');
  sink?.close();
  expect(seen).toEqual(['started', { code: 'SOURCE_UNAVAILABLE' }]);

  tasks = undefined;
  expect(() => source.assertCurrent()).toThrow('Standard Web cloud source changed');
  sender.isCurrent = false;
  expect(() => source.assertAgentEventsActive()).toThrow('Standard Web cloud source changed');
});

test('a draft names the layout that shows it', () => {
  const drafts = {
    capture: () => ({ subChatId: 's', assertCurrent: () => {}, subscribe: () => () => {} }),
  };
  const draft = { scope, draftId: 'd' };
  const source = captureStandardWebCloudDraftSource(createSender().sender, draft, drafts);
  expect(source.layoutScopeId).toBe('["cloud-create","s","r",1,"d"]');
  expect(source.target).toEqual({ kind: 'cloud-draft', cloudDraft: draft });
});

test('the window that shows a cloud task hears of its tabs until the last one is closed', async () => {
  const { browser, window, events } = createTestBrowser();
  const { sender } = createSender();
  const cloudSource = { kind: 'cloud-draft' as const, scope, draftId: 'd' };
  const open = () => openAddress(browser, { cloudSource }, window, sender);
  expect(await open()).toMatchObject({ message: 'Browser cloud source is unavailable' });
  const ended = new Emitter();
  browser.cloudSources.drafts = {
    capture: () => ({ subChatId: 's', assertCurrent: () => {}, subscribe: ended.on }),
  };
  const opened = await open();
  const tabId = opened.ok ? opened.tabId : '';
  await browser.tabClosing.closeInAppBrowserTab({ cloudSource, tabId }, window);
  expect(events.at(-1)).toMatchObject({ snapshot: { cloudSource, tabs: [] } });
  expect(browser.events.cloudWindows.size).toBe(0);
  await open();
  browser.sessions.closeInAppBrowserSession({ cloudSource }, {}, window);
  expect(events.at(-1)).toMatchObject({ type: 'session-released', cloudSource });
  await open();
  ended.emit();
  expect(browser.tabs.all()).toEqual([]);
});
