import type { LocalIdentityChange } from '#shared/desktop-api.ts';
import {
  IDENTITY_CLAIM_STARTUP_CHOICE_CHANNEL,
  IDENTITY_CLAIM_STARTUP_PROMPT_CHANNEL,
  LOCAL_IDENTITY_STATUS_CHANNEL,
  SELECTIVE_LEGACY_READY_CHANNEL,
  SELECTIVE_MIGRATION_CHANGED_CHANNEL,
  SELECTIVE_MIGRATION_REQUEST,
} from '#shared/desktop-api/channels.ts';
import type { Bridge } from '../bridge.ts';

/** The schemas of the claim dialog's requests and replies. The claim runtime defines them. */
type ClaimSchemas = Record<
  | 'startupPrompt'
  | 'startupChoice'
  | 'readyRequest'
  | 'readyReply'
  | 'migrationRequest'
  | 'migrationReply',
  { parse(value: unknown): unknown }
>;

export function createIdentityClaimDesktopApi(bridge: Bridge) {
  const onStatus = bridge.event(LOCAL_IDENTITY_STATUS_CHANNEL);
  return {
    onSelectiveMigrationChanged: bridge.event(SELECTIVE_MIGRATION_CHANGED_CHANNEL),
    /** Reports an unknown status as "invalidated", so that the page checks its identity again. */
    onLocalIdentityStatusChanged: (listener: (status: LocalIdentityChange) => void) =>
      onStatus((status) => {
        const isSameIdentity =
          status === 'lease-renewed' || status === 'authorization-continuation';
        listener(isSameIdentity ? status : 'invalidated');
      }),
  };
}

/** Builds the requests of the claim dialog. An invalid request is never sent, and an invalid reply rejects. */
export function createIdentityClaimRequests(bridge: Bridge, schemas: ClaimSchemas) {
  const getPrompt = bridge.request(IDENTITY_CLAIM_STARTUP_PROMPT_CHANNEL);
  const choose = bridge.request(IDENTITY_CLAIM_STARTUP_CHOICE_CHANNEL);
  const reportReady = bridge.request(SELECTIVE_LEGACY_READY_CHANNEL);
  const requestMigration = bridge.request(SELECTIVE_MIGRATION_REQUEST);
  return {
    getIdentityClaimStartupPrompt: async () => schemas.startupPrompt.parse(await getPrompt()),
    chooseIdentityClaimStartup: (choice: unknown) => choose(schemas.startupChoice.parse(choice)),
    async selectiveLegacyReady(request: unknown) {
      const reply = await reportReady(schemas.readyRequest.parse(request));
      return reply === null ? null : schemas.readyReply.parse(reply);
    },
    async selectiveMigrationRequest(request: unknown) {
      const reply = await requestMigration(schemas.migrationRequest.parse(request));
      return schemas.migrationReply.parse(reply);
    },
  };
}
