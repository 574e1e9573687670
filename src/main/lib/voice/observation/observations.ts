import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { CHANNEL, getApplicationVersion } from '#main/lib/config/release.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { buildValues } from '#shared/build-values.ts';
import { VoiceObservationService } from './voice-observation-service.ts';

const log = createCategoryLogger('VoiceObservation');

let service: VoiceObservationService | undefined;

export function getVoiceObservations(): VoiceObservationService {
  service ??= new VoiceObservationService({
    environment: {
      deployment_env: getServiceEndpoints().getDeploymentEnvironment(),
      client_mode: buildValues.isPackaged ? 'release' : 'dev',
      release_channel: CHANNEL,
    },
    version: getApplicationVersion(),
    revision: buildValues.commitId,
    track: (event) => trackingService.track(event),
    now: Date.now,
    monotonic: () => performance.now(),
    schedule(callback, ms) {
      const timer = setTimeout(callback, ms).unref();
      return () => clearTimeout(timer);
    },
    log: (record) => log.info('Voice attempt', record),
  });
  return service;
}
