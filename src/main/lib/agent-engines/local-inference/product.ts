import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalInferenceProductService } from './workflow/types.ts';

interface LocalInferenceProduct {
  service: LocalInferenceProductService;
  /** Stops the server after the conversation that held the model has ended its session. */
  stopSession: (subChatId: string) => Promise<void>;
}

let registered: LocalInferenceProduct | undefined;

/** Offers the model on this device to conversations until disposed. */
export function registerLocalInferenceProductService(
  service: LocalInferenceProductService,
  { stopSession }: Pick<LocalInferenceProduct, 'stopSession'>,
): Dispose {
  const product = { service, stopSession };
  registered = product;
  return () => {
    if (registered === product) registered = undefined;
  };
}

/** Returns undefined where no model can run on this device. */
export function getRegisteredLocalInferenceProductService():
  | LocalInferenceProductService
  | undefined {
  return registered?.service;
}

export function getLocalModelSessionStop(): LocalInferenceProduct['stopSession'] | undefined {
  return registered?.stopSession;
}
