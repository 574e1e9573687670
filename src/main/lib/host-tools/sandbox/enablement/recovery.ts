import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RecoverySteps } from './sandbox-enablement.ts';

const repairTimeoutMs = 120_000;

/** Repairs a fault without administrator rights. If that is not enough, the user is asked to grant them. */
export async function recoverSandboxHost(
  fault: string,
  { probe, repair }: RecoverySteps,
  { requestElevation, log }: { requestElevation: () => void; log: CategoryLogger },
): Promise<void> {
  await repair(false, AbortSignal.timeout(repairTimeoutMs)).catch((error: unknown) => {
    log.warn('Failed to repair the sandbox host', { fault, reason: errorMessage(error) });
  });
  const { ready, requiresElevation } = await probe();
  if (!ready && requiresElevation) requestElevation();
}
