export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    imChannels:
      /** The plugin refuses to have the channel's settings deleted; the message says why. */
      | 'CHANNEL_DELETION_REFUSED'
      /** The file is outside the folders from which a conversation may be sent files. */
      | 'CHANNEL_FILE_NOT_DELIVERABLE'
      | 'CHANNEL_NOT_REGISTERED'
      | 'CHANNEL_NAME_INVALID'
      /** The deployment has no service for the staff robot. */
      | 'DORPA_GATEWAY_UNAVAILABLE'
      /** No free pairing code was found. */
      | 'CHANNEL_PAIRING_CODE_UNAVAILABLE'
      /** The page sent back a masked secret, but none is stored (any more). */
      | 'FEISHU_SECRET_MISSING'
      /** A connection of the identity that left has not closed. */
      | 'IDENTITY_CHANNEL_CLOSE_FAILED'
      /** The channel's settings have changed since the operation began. */
      | 'IDENTITY_CHANNEL_CONFIG_STALE'
      /** The operation does not run as a channel. */
      | 'IDENTITY_CHANNEL_CONTEXT_REQUIRED'
      /** The channel was stopped or started again since the operation began. */
      | 'IDENTITY_CHANNEL_GENERATION_STALE'
      | 'IDENTITY_CHANNEL_NOT_CONNECTED'
      /** A pairing request cannot be read, or holds a message of another channel. */
      | 'IDENTITY_CHANNEL_PENDING_PAYLOAD_INVALID'
      /** A pairing request has changed since the user saw it. */
      | 'IDENTITY_CHANNEL_PENDING_STALE'
      | 'IDENTITY_QR_POLL_IN_PROGRESS'
      | 'IDENTITY_QR_REGISTRATION_STALE'
      /** The organisation does not allow the channel of the chat. */
      | 'IM_CHAT_OPERATION_BLOCKED'
      /** The operation is only for chats of a channel. */
      | 'IM_CHAT_REQUIRED'
      /** A tool needs a chat that does not exist. */
      | 'MCP_CONVERSATION_UNAVAILABLE'
      /** The product or the organisation does not offer the platform. */
      | 'IM_CHANNEL_FEATURE_DISABLED'
      | 'MSTEAMS_FEATURE_DISABLED'
      | 'WECOM_BOT_SECRET_MISSING'
      /** The address is no encrypted WebSocket. */
      | 'WECOM_BOT_URL_INVALID'
      /** The message says why, in the user's language. */
      | 'CHANNEL_ATTACHMENT_REFUSED'
      | 'FEISHU_CARD_UNCERTAIN'
      | 'WECOM_MESSAGE_REFUSED';
  }
}
