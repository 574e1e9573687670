import type { ClaimComponentName } from '../claim-records.ts';
import { openConnectorsComponent } from './connectors/connectors-component.ts';
import { openSettingsComponent } from './settings/settings-component.ts';
import { openChannelsComponent } from './channels/channels-component.ts';
import { openAwarenessComponent } from './awareness/awareness-component.ts';
import { openChatsComponent } from './chats/chats-component.ts';
import type { OpenClaimComponent } from './component.ts';
import { openCronComponent } from './cron/cron-component.ts';
import { openNkappComponent } from './nkapp/nkapp-component.ts';
import { openWorkspacesComponent } from './workspaces/workspaces-component.ts';

/** The components of a claim. They are opened, prepared and committed in the order of `CLAIM_COMPONENTS`. */
export const claimComponents: Partial<Record<ClaimComponentName, OpenClaimComponent>> = {
  workspaces: openWorkspacesComponent,
  chats: openChatsComponent,
  cron: openCronComponent,
  awareness: openAwarenessComponent,
  nkapp: openNkappComponent,
  channels: openChannelsComponent,
  settings: openSettingsComponent,
  connectors: openConnectorsComponent,
};
