import { mergeDeclaredTexts } from './merge-declared-texts.ts';
import { accountConfirmationTexts } from './texts/account-confirmations.ts';
import { agentTexts } from './texts/agent.ts';
import { channelsCoreTexts } from './texts/channels-core.ts';
import { feishuChannelTexts } from './texts/channels-feishu.ts';
import { channelsInboundTexts } from './texts/channels-inbound.ts';
import { channelsRepliesTexts } from './texts/channels-replies.ts';
import { channelsSlackTexts } from './texts/channels-slack.ts';
import { tambloChannelTexts } from './texts/channels-tamblo.ts';
import { channelsWeixinTexts } from './texts/channels-weixin.ts';
import { channelsWhatsAppTexts } from './texts/channels-whatsapp.ts';
import { chatSessionTexts } from './texts/chat-session.ts';
import { entryTexts } from './texts/entry.ts';
import { inAppBrowserTexts } from './texts/in-app-browser.ts';
import { localServicesTexts } from './texts/local-services.ts';
import { cloudMemoryTexts } from './texts/cloud-memory.ts';
import { memoryActivityTexts } from './texts/memory-activity.ts';
import { ownServerTexts } from './texts/own-servers.ts';
import { permissionsTexts } from './texts/permissions.ts';
import { sandboxTexts } from './texts/sandbox.ts';
import { selfControlFamilyTexts } from './texts/self-control-families.ts';
import { selfControlTexts } from './texts/self-control.ts';
import { shellTexts } from './texts/shell.ts';

/** The texts that only the main process and the local back end use. */
export const mainTexts = {
  ...mergeDeclaredTexts('mainTexts'),
  ...accountConfirmationTexts,
  ...agentTexts,
  ...channelsCoreTexts,
  ...channelsInboundTexts,
  ...channelsRepliesTexts,
  ...feishuChannelTexts,
  ...channelsWeixinTexts,
  ...channelsWhatsAppTexts,
  ...channelsSlackTexts,
  ...tambloChannelTexts,
  ...chatSessionTexts,
  ...entryTexts,
  ...inAppBrowserTexts,
  ...localServicesTexts,
  ...cloudMemoryTexts,
  ...memoryActivityTexts,
  ...ownServerTexts,
  ...permissionsTexts,
  ...sandboxTexts,
  ...selfControlFamilyTexts,
  ...selfControlTexts,
  ...shellTexts,
};
