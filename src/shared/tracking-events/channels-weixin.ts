/** Events of the WeChat channel. */
export const WEIXIN_EVENTS = Object.freeze({
  DELIVERY_UNCONFIRMED: 'weixin_delivery_unconfirmed',
} as const);

/** Events of the WeCom bot channel. */
export const WECOM_BOT_EVENTS = Object.freeze({
  WELCOME_SENT: 'wecom_bot_welcome_sent',
  MEDIA_UPLOAD: 'wecom_bot_media_upload',
} as const);
