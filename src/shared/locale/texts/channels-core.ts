import type { Texts } from '../texts.ts';

/** Why a channel does not run, as the settings show it. */
export const channelsCoreTexts = {
  'channels.unavailable.organization-disabled': {
    en: 'Your organisation does not allow this chat app. Ask your administrator.',
    zh: '您的组织不允许使用此聊天应用，请联系管理员。',
  },
  'channels.unavailable.enterprise-disabled': {
    en: 'Your organisation has switched off this chat app. Ask your administrator.',
    zh: '您的组织已停用此聊天应用，请联系管理员。',
  },
  'channels.unavailable.enterprise-policy-unavailable': {
    en: 'We could not check whether your organisation allows this chat app. It connects once that is possible.',
    zh: '暂时无法确认您的组织是否允许使用此聊天应用，确认后会自动连接。',
  },
  'channels.unavailable.no-servers': {
    en: 'This package does not include the provider’s servers, so this chat app cannot be used.',
    zh: '此安装包不包含该服务商的服务器，因此无法使用此聊天应用。',
  },
  'channels.failure.encryption': {
    en: 'The stored sign-in cannot be read, because your system’s keyring is locked. Unlock it, and the channel connects.',
    zh: '系统密钥环已锁定，无法读取已保存的登录信息。解锁后渠道会自动连接。',
  },
  'channels.failure.start': {
    en: 'The connection could not be opened. It is tried again by itself.',
    zh: '无法建立连接，将自动重试。',
  },
} satisfies Texts;
