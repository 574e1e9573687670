import * as z from 'zod';
import { type BrowserTab, clientCapabilities } from '#shared/app-connectors/browser-relay.ts';
import { isRecord } from '#shared/json.ts';
import type { BrowserClient, RequestOptions } from './browser-client.ts';
import { changedSiteMessage, createBrowserTabHandoffError } from './tab-errors.ts';
import {
  browserTabReadTarget,
  isFileReadTarget,
  normalizeBrowserTabSummary,
} from './tab-summary.ts';
import { V2_REQUEST_TIMEOUT_MS, type V2Message, v2Methods } from './v2-protocol.ts';

export interface CaptureRequest {
  browserClientId: string;
  tabId: number;
  /** The read target that the tab must still have. */
  expectedOrigin?: string;
  [option: string]: unknown;
}

export interface CaptureResult {
  tab: BrowserTab;
  text: string;
  isTruncated: boolean;
  /** Set if the relay itself has checked the page. */
  checkedTabTarget?: string;
}

interface Deps {
  getActiveClient: () => BrowserClient | undefined;
  send: (client: BrowserClient, message: V2Message, options?: RequestOptions) => Promise<unknown>;
}

const capturedSchema = z.object({
  tab: z.unknown(),
  text: z.string(),
  isTruncated: z.boolean().catch(false),
});

/** Reads the tabs that the user has selected, and refuses one that has moved to another site since. */
export class SelectedTabReader {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getActiveBrowserTabHandoffClient(clientId: string): BrowserClient {
    const client = this.#deps.getActiveClient();
    if (!client) {
      throw createBrowserTabHandoffError('CLIENT_NOT_ACTIVE', 'No active browser client connected');
    }
    if (client.id !== clientId) {
      throw createBrowserTabHandoffError('CLIENT_NOT_ACTIVE', 'Browser client is not active');
    }
    if (!client.can(clientCapabilities.BROWSER_TAB_HANDOFF)) {
      throw createBrowserTabHandoffError(
        'CAPABILITY_NOT_SUPPORTED',
        'Browser client does not support tab handoff',
      );
    }
    return client;
  }

  async list(client: BrowserClient): Promise<{ tabs: BrowserTab[] }> {
    const result = await this.#deps.send(client, { method: v2Methods.LIST_TABS });
    const tabs: unknown[] = isRecord(result) && Array.isArray(result.tabs) ? result.tabs : [];
    return { tabs: tabs.flatMap((tab) => normalizeBrowserTabSummary(tab, client) ?? []) };
  }

  /** Checks the tab before and after the action, because the page may change in between. */
  async withCheckedSelectedTab<Result>(
    client: BrowserClient,
    tabId: number,
    expectedTarget: string,
    action: () => Promise<Result>,
  ): Promise<Result> {
    await this.#checkSelectedTab(client, tabId, expectedTarget);
    const result = await action();
    await this.#checkSelectedTab(client, tabId, expectedTarget);
    return result;
  }

  async capture(request: CaptureRequest): Promise<CaptureResult> {
    const { browserClientId, ...params } = request;
    const client = this.getActiveBrowserTabHandoffClient(browserClientId);
    const { expectedOrigin, ...unchecked } = params;
    const checksItself = client.can(clientCapabilities.SELECTED_PAGE_READ);
    if (expectedOrigin === undefined || (checksItself && !isFileReadTarget(expectedOrigin))) {
      return this.#requestCapture(client, params);
    }
    const result = await this.withCheckedSelectedTab(client, request.tabId, expectedOrigin, () =>
      this.#requestCapture(client, unchecked),
    );
    const { tab } = result;
    if (tab.tabId !== request.tabId || browserTabReadTarget(tab.url) !== expectedOrigin) {
      throw createBrowserTabHandoffError('CAPTURE_UNAVAILABLE', changedSiteMessage);
    }
    return { ...result, checkedTabTarget: expectedOrigin };
  }

  async #requestCapture(
    client: BrowserClient,
    params: Record<string, unknown>,
  ): Promise<CaptureResult> {
    const message = { method: v2Methods.CAPTURE_CONTEXT, params };
    const options = { timeoutMs: V2_REQUEST_TIMEOUT_MS, capturePauseAllowed: true };
    const captured = capturedSchema.parse(await this.#deps.send(client, message, options));
    const tab = normalizeBrowserTabSummary(captured.tab, client);
    if (!tab) throw createBrowserTabHandoffError('CAPTURE_UNAVAILABLE', 'This page cannot be read');
    return { ...captured, tab };
  }

  async #checkSelectedTab(client: BrowserClient, tabId: number, expected: string): Promise<void> {
    if (this.#deps.getActiveClient()?.id !== client.id) {
      throw createBrowserTabHandoffError(
        'CLIENT_NOT_ACTIVE',
        'The selected browser changed. Reselect the page.',
      );
    }
    const { tabs } = await this.list(this.getActiveBrowserTabHandoffClient(client.id));
    const tab = tabs.find((known) => known.tabId === tabId);
    if (!tab || browserTabReadTarget(tab.url) !== expected) {
      throw createBrowserTabHandoffError('CAPTURE_UNAVAILABLE', changedSiteMessage);
    }
  }
}
