import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import { CodedError } from '#shared/errors.ts';
import { fetchEcommerceApi } from '#main/lib/reference-kits/market/ecommerce-api.ts';
import { MerchantError } from './errors.ts';
import { EvidenceCache, type EvidenceFile, readEvidenceFile } from './evidence.ts';
import { createGatewayClient } from './gateway-client.ts';
import type { MerchantContext, MerchantLiveRuntime } from './merchant-service.ts';

/** Connects an identity with the merchant gateway. Fails once the user or the address of the services is another. */
export function createMerchantLiveRuntime(
  context: Pick<MerchantContext, 'lease'>,
  key: string,
  evidenceDirectory: string,
): MerchantLiveRuntime {
  const environment = getOpenApiBaseUrl();
  const lease = context.lease.with({
    assertCurrent() {
      if (getOpenApiBaseUrl() !== environment) throw new CodedError('MERCHANT_ENVIRONMENT_CHANGED');
    },
  });
  return {
    gateway: createGatewayClient(fetchEcommerceApi, lease),
    evidenceCache: new EvidenceCache(evidenceDirectory, key),
    pickEvidence: () => pickEvidence(lease),
  };
}

async function pickEvidence(lease: Lease): Promise<EvidenceFile | null> {
  const window = windowManager.getMainWindow();
  if (!window) throw new MerchantError('upload_failed');
  lease.assertCurrent();
  const [file] = await lease.wait(getShell().dialogs.open(window, { kind: 'file' }));
  return file === undefined ? null : lease.wait(readEvidenceFile(file));
}
