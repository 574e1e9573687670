import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthUser } from '#main/auth/credential/credential.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { CloudResourceKind } from '#shared/cloud-tasks/resources.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { COMPOSER_SEND_EVENTS, MAIN_CLOUD_SKILL_SEND } from '#shared/tracking-events/chat.ts';

interface SentResource {
  kind: CloudResourceKind;
  /** Absent if the message only named the resource. */
  id?: string;
}

interface Deps {
  user: () => Pick<AuthUser, 'id' | 'orgId'> | undefined;
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  appModeId: () => string;
}

const ownDeps: Deps = {
  user: () => getAuthManagerV2().getUser(),
  track: (event) => trackingService.track(event),
  appModeId: () => AppProfile.appModeId,
};

/**
 * Notes who sends which resources, and returns a function that reports them once the message has arrived. Returns
 * undefined if nobody is signed in.
 */
export function captureCloudSkillSend(
  resources: readonly SentResource[],
  { user, track, appModeId }: Deps = ownDeps,
): ((attemptId: string, conversationId: string) => void) | undefined {
  const sender = user();
  if (!sender) return undefined;
  const common = {
    tracking_kind: 'ui',
    [MAIN_CLOUD_SKILL_SEND]: true,
    gokey: 'CLK',
    spm_page: 'nuvikwork_homepage',
    user_id: sender.id,
    nuvikwork_uid: sender.id,
    org_id: sender.orgId ?? '',
    app_mode: appModeId(),
    composer_mode: 'cloud',
  };
  return (attemptId, conversationId) => {
    for (const { kind, id } of resources) {
      track({
        ...common,
        event_type: kind === 'skill' ? COMPOSER_SEND_EVENTS.SKILL : COMPOSER_SEND_EVENTS.RESOURCE,
        attempt_id: attemptId,
        conversation_id: conversationId,
        resource_type: kind,
        ...(id === undefined
          ? { resource_id_status: 'unresolved' }
          : { resource_id: id, resource_id_status: 'resolved' }),
      });
    }
  };
}
