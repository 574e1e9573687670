import { AppProfile } from '#shared/profile/app-profile.ts';
import type { LocalInferenceSettings } from '#shared/profile/schema/services.ts';
import { registerLocalInferenceProductService } from '../product.ts';
import type { LocalInferenceProduct } from '../workflow/types.ts';
import type { DeviceAccessSnapshot } from './device-facts.ts';
import { llamaStrategy } from './llama-product.ts';
import { getLocalInferenceDirectory } from './product-files.ts';

/** Receives the reason why the profile's settings for the local model cannot be used. */
export type OnInvalidSettings = (reason: string) => void;

export interface ProductOptions {
  /** Whether the device was found suited. Without it, nothing is offered. */
  exposureAuthorizedByProduct: boolean;
  /** Is null if the device's facts could not be read. */
  deviceAccessSnapshot: DeviceAccessSnapshot | null;
}

export interface ProductContext extends ProductOptions {
  profile: LocalInferenceSettings;
  dataDirectory: string;
  onInvalid: OnInvalidSettings;
}

/** One way to run a model on this device. */
export interface ProductStrategyResolver {
  resolve(context: ProductContext): Promise<LocalInferenceProduct | undefined>;
}

const strategies: readonly ProductStrategyResolver[] = [llamaStrategy];

/** Returns and registers the first service that a strategy offers. Later strategies are not asked. */
export async function resolveWindowsLocalInferenceProductService(
  onInvalid: OnInvalidSettings,
  options: ProductOptions,
  resolvers = strategies,
): Promise<LocalInferenceProduct | undefined> {
  const context: ProductContext = {
    ...options,
    profile: AppProfile.localInferenceStartup,
    dataDirectory: getLocalInferenceDirectory(),
    onInvalid,
  };
  for (const resolver of resolvers) {
    const service = await resolver.resolve(context);
    if (!service) continue;
    registerLocalInferenceProductService(service, { stopSession: () => service.stop() });
    return service;
  }
  return undefined;
}
