import path from 'node:path';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { collectTrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import { onRemoteAccessChanged } from '#main/lib/device-sync/gateway/remote-access.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type AuditScope, AuditSender } from '#main/lib/observability/audit/audit-sender.ts';
import { createCommonDimensions } from '#main/lib/observability/audit/common-dimensions.ts';
import { HttpAuditTransport } from '#main/lib/observability/audit/http-audit-transport.ts';
import { StandardAudit } from '#main/lib/observability/audit/standard-audit.ts';
import type { ReportDestination, ReportPipe } from '#main/lib/observability/usage/report-pipe.ts';
import { standardAuditSettings } from '#main/lib/remote-config/client-config/adapters/standard-audit.ts';
import type { DisposableStore } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { bindManagedDevicePolicyAudit } from './device-policy-audit.ts';
import { readAuditAddress } from './settings.ts';

interface AuditDeps {
  destination: ReportDestination;
  pipe: ReportPipe;
  createPipe: (to: ReportDestination) => ReportPipe;
  closing: DisposableStore;
  log: CategoryLogger;
}

/** Sends the audit records that the organisation wants. The caller shuts `httpAudit` down once nothing uses it. */
export function connectAudit({ destination, pipe, createPipe, closing, log }: AuditDeps): {
  standardAudit: StandardAudit;
  httpAudit: HttpAuditTransport;
} {
  const accounts = getAuthManagerV2();
  const getScope = followAuditScope(closing);
  const buildCommonDimensions = createCommonDimensions({
    getStaffId: () => accounts.getUser()?.detail?.tambloUid,
    getEdition: () => accounts.getCommittedAuthContextSnapshot()?.edition,
    readSerialNumber: async () => (await collectTrustedDeviceInfo()).serial_number,
  });
  /** The transports keep what they could not send apart, since each has its own copy of those records. */
  const createAuditSender = (url: string, name: 'standard' | 'http'): AuditSender => {
    const to = url === destination.url ? pipe : createPipe({ url });
    return new AuditSender({
      deliver: (batch, signal) =>
        to.send(
          batch.map(({ data, ...event }) => ({ stream: 'audit', ...event, attributes: data })),
          signal,
        ),
      getScope,
      directory: path.join(getDeviceDataPath('audit'), name),
      log,
    });
  };
  const standardAudit = new StandardAudit({
    sender: createAuditSender(readAuditAddress() ?? destination.url, 'standard'),
    buildCommonDimensions,
    log,
  });
  const applyAuditSettings = (): void => {
    const state = standardAuditSettings.get();
    standardAudit.configureStandardAudit(state?.scope.orgId ?? null, state?.value ?? false);
  };
  applyAuditSettings();
  closing.add(standardAuditSettings.onChange(applyAuditSettings));
  closing.add(onIdentityChanged(accounts, applyAuditSettings));
  closing.add(() => standardAudit.close());
  closing.add(
    standardAudit.onChange((change) =>
      log.info('The organisation’s audit has changed', { change }),
    ),
  );

  closing.add(
    bindManagedDevicePolicyAudit({
      audit: standardAudit,
      onPolicyChanged: onRemoteAccessChanged,
      log: createCategoryLogger('ManagedDevicePolicy'),
    }),
  );

  const httpAudit = new HttpAuditTransport({
    resolveEndpoint: readAuditAddress,
    createSender: (url) => createAuditSender(url, 'http'),
    buildCommonDimensions,
    log,
  });
  return { standardAudit, httpAudit };
}

/** Returns a function that tells whose records are sent. Its signal fires when that identity leaves. */
function followAuditScope(closing: DisposableStore): () => AuditScope | undefined {
  const accounts = getAuthManagerV2();
  let leaving = new AbortController();
  closing.add(
    onIdentityChanged(accounts, () => {
      leaving.abort();
      leaving = new AbortController();
    }),
  );
  return () => {
    const { scope } = accounts.getLocalIdentityStatus();
    const orgId = accounts.getUser()?.orgId ?? '';
    return scope && { identityKey: scope.identityKey, orgId, signal: leaving.signal };
  };
}
