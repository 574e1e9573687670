export const channelToolNames = {
  sendMedia: 'nuvikwork_channel_send_media',
  delegate: 'nuvikwork_channel_delegate_to_im',
} as const;
