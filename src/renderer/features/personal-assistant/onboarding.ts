import { Emitter } from '#shared/async/emitter.ts';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import { type AssistantInput, isReady } from './assistant-client.ts';
import type { PersonalAssistantInitializer } from './assistant-initializer.ts';
import type { Track } from './tracking.ts';

export interface OnboardingState {
  /** On "progress", the assistant is being created, or has failed to be. */
  step: 'assistant-name' | 'progress';
  isBusy: boolean;
  error?: unknown;
  /** True once a failed creation can be repeated with other names. */
  hasRetryForm: boolean;
}

interface Deps {
  initializer: PersonalAssistantInitializer;
  readProfile: () => Promise<AssistantProfile>;
  /** Shows the profile on the page. */
  onProfile: (profile: AssistantProfile) => void;
  /** What the user has entered, also before the application was closed. */
  form: { read: () => AssistantInput; write: (input: AssistantInput | undefined) => void };
  track: Track;
  /** False once the user has switched to another account. */
  isCurrent: () => boolean;
}

/** Leads a new user to their assistant. */
export class AssistantOnboarding {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  #state: OnboardingState = { step: 'assistant-name', isBusy: false, hasRetryForm: false };

  readonly subscribe = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly getState = (): OnboardingState => this.#state;

  /** Creates the assistant. */
  readonly initializeAssistant = async (input = this.#deps.form.read()): Promise<void> => {
    const { initializer, onProfile, form, track, isCurrent } = this.#deps;
    if (this.#state.isBusy || !isCurrent()) return;
    const action = 'initialize';
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action, surface: 'onboarding' });
    this.#set({ step: 'progress', isBusy: true, error: undefined, hasRetryForm: false });
    try {
      const profile = await initializer.initialize(input);
      if (!isCurrent()) return;
      onProfile(profile);
      const { status } = profile;
      const result = isReady(profile) ? 'ready' : status === 'FAILED' ? 'failed' : 'pending';
      track('PERSONAL_ASSISTANT_RESULT', { action, result, status });
      if (isReady(profile)) form.write(undefined);
    } catch (error) {
      if (!isCurrent()) return;
      this.#set({ error });
      track('PERSONAL_ASSISTANT_RESULT', { action, result: 'failed' });
    } finally {
      if (isCurrent()) this.#set({ isBusy: false });
    }
  };

  /** Goes on after a failure, or after the application was closed in between. */
  readonly continueAssistantOnboarding = async (): Promise<void> => {
    const { initializer, readProfile, onProfile, form, isCurrent } = this.#deps;
    if (this.#state.isBusy || !isCurrent()) return;
    const input = form.read();
    const isFilledIn = this.#state.hasRetryForm && (initializer.retained || input.userTitle.trim());
    if (isFilledIn || input.name.trim()) return this.initializeAssistant(input);
    this.#set({ isBusy: true });
    try {
      const profile = await readProfile();
      if (!isCurrent()) return;
      onProfile(profile);
      this.#set({ error: undefined });
      if (profile.status === 'FAILED' && profile.failure?.retryable) {
        const { creation_profile: wanted, profile: known } = profile;
        const name = wanted?.name ?? known?.name ?? input.name;
        form.write({ name, userTitle: known?.user_title ?? '' });
        this.#set({ hasRetryForm: true, step: 'assistant-name' });
      }
    } catch (error) {
      if (isCurrent()) this.#set({ error });
    } finally {
      if (isCurrent()) this.#set({ isBusy: false });
    }
  };

  #set(change: Partial<OnboardingState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.emit();
  }
}
