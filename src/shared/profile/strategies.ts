import { AppProfile } from './app-profile.ts';
import { createExtensionPoint } from './extension-point.ts';

interface RuntimeServices {
  /** Set if these services work with only one engine. */
  requiredHarness?: string;
  /** Whether the server searches the web, reads media and publishes pages for the agent. */
  sessionMgmtEnabled: boolean;
  searchToolName: string;
}

const ownTools: RuntimeServices = { sessionMgmtEnabled: false, searchToolName: 'WebSearch' };

export const runtimeServicesExtension = createExtensionPoint<RuntimeServices>(
  {
    key: 'agent.runtimeServices',
    configPath: 'agent.policy.runtimeServices',
    strategies: { baseline: ownTools },
    defaultId: 'baseline',
  },
  AppProfile,
);

const hooksRuntime = createExtensionPoint(
  {
    key: 'agent.hooksRuntime',
    configPath: 'agent.policy.hooksRuntime',
    strategies: {
      baseline: { clientApprovalsV4: false },
      enterprisePremium: { clientApprovalsV4: true },
    },
    defaultId: 'baseline',
  },
  AppProfile,
);

/** Returns whether an organisation's hooks take part in approvals. */
export function resolveProfileHooksRuntimeStrategy(): { clientApprovalsV4: boolean } {
  return hooksRuntime.resolve();
}
