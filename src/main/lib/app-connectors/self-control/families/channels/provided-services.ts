import type { Dispose } from '#shared/async/disposable.ts';
import type { ImChannelServices } from './im-channel-services.ts';

type LoadServices = () => Promise<ImChannelServices>;

let loadServices: LoadServices | undefined;

/** Offers the messaging channels to agents until disposed. Their code loads with the first call. */
export function provideImChannelServices(load: LoadServices): Dispose {
  loadServices = load;
  return () => {
    if (loadServices === load) loadServices = undefined;
  };
}

export async function getImChannelServices(): Promise<ImChannelServices | undefined> {
  return loadServices?.();
}
