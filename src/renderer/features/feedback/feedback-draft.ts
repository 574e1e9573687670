import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type {
  FeedbackPackage,
  FeedbackSubmissionRequest,
  FeedbackSubmissionResult,
} from '#shared/diagnostics/feedback.ts';

interface Place {
  chatId: string;
  subChatId: string;
}

type Written = Pick<FeedbackSubmissionRequest, 'description' | 'screenshots' | 'facts'>;

/** What the main process has prepared for the feedback that the user is writing. */
export class FeedbackDraft {
  readonly #auth: RpcApi['auth'];
  readonly #entrySource: string;
  /** Null if the application keeps no record of how the feedback fares. */
  #diagnosticId: Promise<string | null> | undefined;
  #package: Promise<FeedbackPackage> | undefined;

  constructor(auth: RpcApi['auth'], entrySource: string) {
    this.#auth = auth;
    this.#entrySource = entrySource;
  }

  /** Begins the record of the feedback. The disposal deletes what was collected: the main process copies what is submitted. */
  open(): Dispose {
    void this.#begin();
    return () => {
      const discard = ({ packageId }: FeedbackPackage): Promise<unknown> =>
        this.#auth.feedbackPackageDiscard.mutate({ packageId });
      this.#package?.then(discard).catch(() => {});
    };
  }

  /** Collects the diagnostic data once, so that the user sends what they have looked at. */
  collectPackage(conversation?: Place): Promise<FeedbackPackage> {
    this.#package ??= this.#collect(conversation);
    return this.#package;
  }

  /** Throws if the feedback could not even be saved on this computer. */
  async submit(
    written: Written,
    { withPackage, conversation }: { withPackage: boolean; conversation?: Place },
  ): Promise<FeedbackSubmissionResult> {
    const packageId = withPackage ? (await this.collectPackage(conversation)).packageId : undefined;
    const { accountKey } = await this.#auth.feedbackDeliveryContext.query({});
    const diagnosticId = (await this.#begin()) ?? undefined;
    return this.#auth.feedbackSubmit.mutate({ ...written, accountKey, diagnosticId, packageId });
  }

  #begin(): Promise<string | null> {
    this.#diagnosticId ??= this.#auth.feedbackDiagnosticBegin
      .mutate({ entrySource: this.#entrySource })
      .catch(() => null);
    return this.#diagnosticId;
  }

  async #collect(conversation: Place | undefined): Promise<FeedbackPackage> {
    const diagnosticId = (await this.#begin()) ?? undefined;
    try {
      return await this.#auth.feedbackPackageCreate.mutate({ diagnosticId, conversation });
    } catch (error) {
      this.#package = undefined;
      throw error;
    }
  }
}
