import { isLocalHost } from '#platform/sandbox-network/local-addresses.ts';
import type { HostVerdict } from '#platform/sandbox-network/network-proxy.ts';
import { NETWORK_ACCESS_TOOL } from '#shared/mcp/tool-names.ts';
import type { QuestionAnswer } from './agent-answers.ts';
import { toPermissionCall } from './agent-messages.ts';
import type { ToolCall } from './agent-process.ts';

/** Asks the user about the hosts that an agent wants to reach, once in each turn. What they have allowed holds for the task. */
export class HostApprovals {
  readonly #ask: (request: ToolCall) => Promise<QuestionAnswer>;
  readonly #approved = new Set<string>();
  /** Who could approve them. */
  #memberIds: readonly string[] = [];
  /** What the user has said about hosts in the running turn. */
  readonly #verdicts = new Map<string, Promise<HostVerdict>>();
  /** What they have written about the hosts that they have declined. */
  readonly #objections = new Map<string, string>();

  constructor(ask: (request: ToolCall) => Promise<QuestionAnswer>) {
    this.#ask = ask;
  }

  approve(host: string): void {
    this.#approved.add(host);
  }

  /** Says who answers the agent's questions from now on. */
  noteMembers(memberIds: readonly string[]): void {
    // Whoever has left must not go on getting the work of the others.
    if (this.#memberIds.some((id) => !memberIds.includes(id))) this.#approved.clear();
    this.#memberIds = memberIds;
  }

  /** Begins a new turn. */
  forgetVerdicts(): void {
    this.#verdicts.clear();
  }

  /** `callId` names the call that cannot go on without the host, if it is known. */
  judge(host: string, callId?: string): Promise<HostVerdict> {
    const verdict = this.#verdicts.get(host) ?? this.#askAbout(host, callId);
    this.#verdicts.set(host, verdict);
    return verdict;
  }

  objectionTo(host: string): string | undefined {
    return this.#objections.get(host);
  }

  /** Says to the agent why it cannot reach a host. */
  explainRefusal(host: string): string {
    const words = this.#objections.get(host);
    const advice = words ? `The user says: ${words}` : 'Do not try to reach it in another way.';
    return `Access to ${host} is not allowed. ${advice}`;
  }

  async #askAbout(host: string, callId?: string): Promise<HostVerdict> {
    if (isLocalHost(host)) return 'blocked';
    if (this.#approved.has(host)) return 'allowed';
    const action = { title: NETWORK_ACCESS_TOOL, rawInput: { host } };
    const request = toPermissionCall(action, callId);
    const { outcome, optionId, answerTexts = [] } = await this.#ask(request);
    if (outcome === 'cancelled') return 'blocked';
    this.#objections.set(host, answerTexts.join('\n'));
    if (optionId !== 'allow') return 'declined';
    this.#approved.add(host);
    return 'allowed';
  }
}
