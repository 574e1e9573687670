/** The permissions that a Feishu or Lark application needs to be an agent's bot. */
export const feishuPermissions: readonly string[] = [
  'im:message',
  'im:message:send_as_bot',
  'im:message.p2p_msg:readonly',
  'im:message.group_at_msg:readonly',
  'im:message.reactions:write_only',
  'im:resource',
  'im:chat:read',
  'cardkit:card:write',
  'contact:contact.base:readonly',
  'contact:user.base:readonly',
];

/** The event and the callback that the application subscribes to, both through the long connection. */
export const feishuEvents: readonly string[] = ['im.message.receive_v1', 'card.action.trigger'];
