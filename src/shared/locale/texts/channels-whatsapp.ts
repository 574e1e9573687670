import type { Texts } from '../texts.ts';

/** Texts of the WhatsApp channel that the main process writes. */
export const channelsWhatsAppTexts = {
  'channels.whatsapp.user': { en: 'WhatsApp user', zh: 'WhatsApp 用户' },
  'channels.whatsapp.attachmentLost': {
    en: '[An attachment could not be received]',
    zh: '[有附件未能接收]',
  },
  'channels.whatsapp.notLinked': {
    en: 'No phone is linked. Set WhatsApp up again.',
    zh: '未关联手机，请重新设置 WhatsApp。',
  },
  'channels.whatsapp.loggedOut': {
    en: 'This computer was removed from the linked devices in WhatsApp. Link it again to go on.',
    zh: '此电脑已从 WhatsApp 的关联设备中移除。如需继续使用，请重新关联。',
  },
  'channels.whatsapp.replaced': {
    en: 'Another program has taken over this connection to WhatsApp. Restart the channel to use it here.',
    zh: '其他程序已接管此 WhatsApp 连接。如需在本机使用，请重启该渠道。',
  },
  'channels.whatsapp.forbidden': {
    en: 'WhatsApp has blocked this number. Open WhatsApp on your phone to learn why.',
    zh: 'WhatsApp 已封禁此号码。请在手机上打开 WhatsApp 查看原因。',
  },
  'channels.whatsapp.addOnMissing': {
    en: 'The WhatsApp add-on is not installed. Set WhatsApp up again.',
    zh: '未安装 WhatsApp 附加组件，请重新设置 WhatsApp。',
  },
} satisfies Texts;
