import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type {
  Acknowledgement,
  AnswerDisposition,
  CancelDisposition,
  OwnerCommand,
  PreviewRunEvent,
  ReliableRunEvent,
} from '../owner/agent-run.ts';
import type { AgentInputItem } from '../response-model.ts';
import type { AgentInteractionAnswer } from './answers.ts';

interface RunReader {
  readonly ownerRunId: string;
  readonly signal: AbortSignal;
}

/** Runs responses as turns of ordinary conversations. */
export interface RunOwner {
  /**
   * Resolves once the run is accepted, and rejects if it cannot start. A second start of the same run submits nothing
   * again.
   */
  start: (command: OwnerCommand) => Promise<void>;
  /** Reports on a turn that the user has started, and on each message that joins it. The id of the turn names the run. */
  follow: (
    turn: RunningTurn,
    message: { readonly messageId: string; readonly input: readonly AgentInputItem[] },
  ) => void;
  /** Begins with the oldest event that is not acknowledged. It may be called before the run starts. */
  reliableEvents: (reader: RunReader) => AsyncIterable<ReliableRunEvent>;
  acknowledge: (sourceEventId: string) => void;
  previewEvents: (reader: RunReader) => AsyncIterable<PreviewRunEvent>;
  requestCancel: (request: {
    readonly ownerRunId: string;
    readonly clientRequestId: string;
  }) => Promise<Acknowledgement<CancelDisposition>>;
  respondToInteraction: (request: {
    readonly ownerRunId: string;
    readonly interactionId: string;
    readonly clientResponseId: string;
    readonly response: AgentInteractionAnswer;
  }) => Promise<Acknowledgement<AnswerDisposition>>;
  /** "accepted" means that the agent gets the text. Otherwise it goes to the next response. */
  requestSteer: (request: {
    readonly ownerRunId: string;
    readonly clientRequestId: string;
    readonly text: string;
  }) => Promise<{ readonly disposition: string }>;
  /** Reports "run.failed" for a run that could not start. */
  recordActivationFailure: (ownerRunId: string, message: string) => unknown;
  /** Returns undefined if nothing will ever be reported about the run any more. */
  inspectRun: (ownerRunId: string) =>
    | {
        readonly registeredAgent?: {
          readonly skills: readonly unknown[];
          readonly hostSkills: unknown;
        };
      }
    | undefined;
}
