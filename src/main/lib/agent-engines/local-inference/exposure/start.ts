import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { LocalInferenceProduct } from '../workflow/types.ts';
import { resolveLocalInferenceExposure } from './exposure.ts';
import { createStateFile, getLocalInferenceDirectory } from './product-files.ts';

let product: Promise<LocalInferenceProduct | undefined> | undefined;

/** Returns the model on this device, or undefined where none is offered. This is decided once in each run. */
export function getLocalInferenceProduct(
  platform = process.platform,
): Promise<LocalInferenceProduct | undefined> {
  if (platform !== 'win32') return Promise.resolve(undefined);
  const log = createCategoryLogger('LocalInference');
  product ??= resolveLocalInferenceExposure((reason) =>
    log.warn('The settings of the local model are invalid', { reason }),
  );
  return product;
}

/** Offers the model that the user has installed to conversations, until disposed. */
export async function startLocalInference(): Promise<AsyncDispose> {
  const stored = await createStateFile(getLocalInferenceDirectory()).load();
  if (stored?.selected) await getLocalInferenceProduct();
  return async () => (await product)?.dispose();
}
