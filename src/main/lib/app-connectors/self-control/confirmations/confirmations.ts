import type {
  ActionConfirmationRequest,
  ActionConfirmations,
  ConfirmationDecision,
  McpConfigConfirmationRequest,
} from '#main/lib/capabilities/action-confirmation.ts';
import type { CallerContext } from '#main/lib/capabilities/capability.ts';
import {
  MCP_CONFIG_CONFIRMATION_TIMEOUT_SECONDS,
  NAVIGATION_CONFIRMATION_COOLDOWN_SECONDS,
  NAVIGATION_CONFIRMATION_TIMEOUT_SECONDS,
} from '#main/lib/capabilities/denied-results.ts';
import { redactServerConfig } from '#main/lib/mcp/servers/sanitize-error.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { Translator } from '#shared/locale/translate.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  confirmationReasons,
  PendingConfirmations,
  type PendingPayload,
} from './pending-confirmations.ts';

interface NavigationRequest extends CallerContext {
  breadcrumb: string[];
}

type ActionRequest = ActionConfirmationRequest &
  Required<Pick<ActionConfirmationRequest, 'details'>>;

/** Shows questions in the main window. */
export interface QuestionDisplay {
  showNavigation: (question: PendingPayload<NavigationRequest>) => void;
  hideNavigation: (requestId: string) => void;
  showAction: (question: PendingPayload<ActionRequest>) => void;
  hideAction: (requestId: string) => void;
  /** Tells a user who does not look at the window that the conversation waits. */
  notify: (subChatId: string) => void;
}

interface Deps {
  display: QuestionDisplay;
  t: Translator;
}

/** Asks the user before an agent opens another place or makes a risky change. */
export class Confirmations implements ActionConfirmations {
  readonly navigation: PendingConfirmations<NavigationRequest>;
  readonly actions: PendingConfirmations<ActionRequest>;
  readonly #t: Translator;
  /** Maps places that the user has refused to the time until which they are not asked about. */
  readonly #cooldowns = new Map<string, number>();
  readonly #places = new KeyedMutex();

  constructor({ display, t }: Deps) {
    this.#t = t;
    this.navigation = new PendingConfirmations({
      timeoutSeconds: NAVIGATION_CONFIRMATION_TIMEOUT_SECONDS,
      show: display.showNavigation,
      hide: display.hideNavigation,
      notify: display.notify,
    });
    this.actions = new PendingConfirmations({
      timeoutSeconds: MCP_CONFIG_CONFIRMATION_TIMEOUT_SECONDS,
      show: display.showAction,
      hide: display.hideAction,
      notify: display.notify,
    });
  }

  /**
   * `place` identifies the target, under whatever key it was requested. Calls at the same time are asked about one after
   * the other, so that one refusal settles them all.
   */
  requestNavigation(
    place: string,
    request: NavigationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision> {
    return this.#places.run(place, () => this.#askForNavigation(place, request, signal));
  }

  async #askForNavigation(
    place: string,
    request: NavigationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision> {
    if (Date.now() < (this.#cooldowns.get(place) ?? 0)) {
      return { approved: false, reason: confirmationReasons.cooldown };
    }
    const decision = await this.navigation.request(request, signal);
    if (decision.approved) this.#cooldowns.delete(place);
    // The end of the agent's turn says nothing about the user's wish.
    else if (!signal?.aborted) {
      this.#cooldowns.set(place, Date.now() + NAVIGATION_CONFIRMATION_COOLDOWN_SECONDS * 1000);
    }
    return decision;
  }

  requestMcpConfigConfirmation(
    { config, ...request }: McpConfigConfirmationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision> {
    const details = this.#describeConfig(config);
    return this.requestActionConfirmation({ ...request, subject: 'mcp-server', details }, signal);
  }

  requestActionConfirmation(
    request: ActionConfirmationRequest,
    signal?: AbortSignal,
  ): Promise<ConfirmationDecision> {
    return this.actions.request({ ...request, details: request.details ?? [] }, signal);
  }

  cancelAll(): void {
    this.navigation.cancelAll();
    this.actions.cancelAll();
    this.#cooldowns.clear();
  }

  /** Shows the whole command, because the program alone, such as "npx", says little about what will run. */
  #describeConfig(config: StoredServerConfig): { label: string; value: string }[] {
    const t = this.#t;
    const { command, args = [], url } = redactServerConfig(config);
    return [
      ...(command
        ? [{ label: t('devizovev-connector.confirm.command'), value: [command, ...args].join(' ') }]
        : []),
      ...(url ? [{ label: t('devizovev-connector.confirm.address'), value: url }] : []),
    ];
  }
}
