import type { CapabilityDescriptor, CapabilityResult } from '#main/lib/capabilities/capability.ts';
import { createTranslator, type Translator } from '#shared/locale/translate.ts';
import { translateIfKnown } from '../navigation/breadcrumb.ts';
import type { CapabilityDeeplinks } from '../navigation/deep-links.ts';
import { type ErrorCode, getQueryAiHint, inferErrorCode } from './model-texts.ts';
import {
  type ActionPresentation,
  buildOperationMeta,
  buildSummary,
  buildUpdatePresentationChanges,
  findQrCode,
  getActionObjectTitle,
  getActionPresentationSummary,
  humanizeKeyTitle,
} from './presentation.ts';

interface EnvelopeError {
  code: ErrorCode;
  message: string;
}

export interface QueryEnvelope {
  ok: boolean;
  key: string;
  keyPattern?: string;
  supportedActions?: string[];
  data?: unknown;
  aiHint?: string;
  deeplink?: string;
  error?: EnvelopeError;
}

export interface ActionResultEnvelope {
  ok: boolean;
  key: string;
  action?: string;
  message?: string;
  deeplink?: string;
  error?: EnvelopeError;
}

/** What the result view shows in the conversation. */
export interface ActionEnvelope {
  ok: boolean;
  type: 'action';
  key: string;
  title: string;
  locale: string;
  theme: 'dark' | 'light';
  summary: string;
  deeplink?: string;
  action?: { name: string; presentation: ActionPresentation };
  error?: EnvelopeError;
}

interface EnvelopeInput {
  key: string;
  result: CapabilityResult;
  descriptor?: CapabilityDescriptor;
  /** The language of the texts for whoever reads the result. */
  language: string;
}

interface ActionInput extends EnvelopeInput {
  actionType: string;
}

/** Puts the results of capabilities into the forms that agents and the result view read. */
export class Envelopes {
  readonly #deeplinks: Pick<CapabilityDeeplinks, 'resolveDeeplinkForKey'>;

  constructor(deeplinks: Pick<CapabilityDeeplinks, 'resolveDeeplinkForKey'>) {
    this.#deeplinks = deeplinks;
  }

  buildQueryEnvelope(input: EnvelopeInput & { keyPattern?: string }): QueryEnvelope {
    const { key, keyPattern, result, descriptor, language } = input;
    const aiHint = result.success ? getQueryAiHint(key) : undefined;
    return {
      ok: result.success,
      key,
      ...(keyPattern !== undefined && { keyPattern }),
      ...(descriptor && { supportedActions: [...descriptor.supportedActions] }),
      ...(result.data !== undefined && { data: result.data }),
      ...(aiHint && { aiHint }),
      ...this.#findDeeplink(input),
      ...describeFailure(result, createTranslator(language)),
    };
  }

  buildActionResultEnvelope(input: ActionInput): ActionResultEnvelope {
    const { key, actionType, result, language } = input;
    return {
      ok: result.success,
      key,
      ...(actionType !== 'query' && { action: actionType }),
      ...(result.success && result.message && { message: result.message }),
      ...this.#findDeeplink(input),
      ...describeFailure(result, createTranslator(language)),
    };
  }

  buildActionEnvelope(
    input: ActionInput & {
      params?: Record<string, unknown>;
      locale: string;
      theme: 'dark' | 'light';
    },
  ): ActionEnvelope {
    const { key, actionType, params, result, descriptor, language, locale, theme } = input;
    const t = createTranslator(language);
    const shown = createTranslator(locale);
    const meta = buildOperationMeta(actionType, params, shown);
    const changes = buildUpdatePresentationChanges(result.data);
    const qrCode = findQrCode(result.data);
    const presentation: ActionPresentation = {
      summary: result.success
        ? getActionPresentationSummary(actionType, shown)
        : buildSummary(result, shown),
      object: getActionObjectTitle(key, result, descriptor, shown),
      ...(meta && { meta }),
      ...(changes.length > 0 && { changes }),
      ...(qrCode && { qrCode }),
    };
    return {
      ok: result.success,
      type: 'action',
      key,
      title: (descriptor && translateIfKnown(descriptor.title, shown)) ?? humanizeKeyTitle(key),
      locale,
      theme,
      summary: buildSummary(result, t),
      ...(result.deeplink && { deeplink: result.deeplink }),
      ...(actionType !== 'query' && { action: { name: actionType, presentation } }),
      ...describeFailure(result, t),
    };
  }

  #findDeeplink({ key, result, descriptor }: EnvelopeInput): { deeplink?: string } {
    const deeplink =
      result.deeplink || this.#deeplinks.resolveDeeplinkForKey(key, descriptor?.navigation);
    return deeplink ? { deeplink } : {};
  }
}

function describeFailure(
  { success, error }: CapabilityResult,
  t: Translator,
): { error?: EnvelopeError } {
  if (success) return {};
  const message = error || t('devizovev-connector.unknownError');
  return { error: { code: inferErrorCode(error), message } };
}
