import type { Texts } from '../texts.ts';
import { channelsCoreTexts } from './channels-core.ts';

/** Texts of the chat apps that pages show. */
export const channelTexts = {
  'channels.title': { en: 'Chat apps', zh: '聊天应用' },
  'channels.slack.label': { en: 'Slack', zh: 'Slack' },
  'channels.msteams.label': { en: 'Microsoft Teams', zh: 'Microsoft Teams' },
  'channels.feishu.label': { en: 'Feishu', zh: '飞书' },
  'channels.lark.label': { en: 'Lark', zh: 'Lark' },
  'channels.tamblo.label': { en: 'Tamblo', zh: '坦博' },
  'channels.tambloGlobal.label': { en: 'Tamblo International', zh: '坦博国际版' },
  'channels.corpTamblo.label': { en: 'Tamblo for your organisation', zh: '坦博企业版' },
  'channels.weixin.label': { en: 'WeChat', zh: '微信' },
  'channels.wecomBot.label': { en: 'WeCom', zh: '企业微信' },
  'channels.wecom.label': { en: 'WeCom customer service', zh: '企业微信客服' },
  'channels.whatsapp.label': { en: 'WhatsApp', zh: 'WhatsApp' },
  'channels.dorpa.label': { en: 'Tiroo', zh: 'Tiroo' },

  'channels.sidebar.requests': {
    en: { one: '{count} chat request', other: '{count} chat requests' },
    zh: '{count} 个聊天请求',
  },
  'channels.sidebar.setUp': { en: 'Set up chat apps', zh: '设置聊天应用' },
  'channels.failed': {
    en: '{name} is not connected. {reason}',
    zh: '{name} 未连接。{reason}',
  },
  'channels.failed.unknown': {
    en: '{name} cannot be reached. The agent keeps trying.',
    zh: '无法连接 {name}，助手会继续尝试。',
  },
  'channels.binding.mark': { en: 'Linked to “{name}”', zh: '已关联到“{name}”' },
  'channels.binding.open': { en: 'Open the linked task', zh: '打开关联的任务' },
  'channels.binding.remove': { en: 'Unlink from the task', zh: '取消与任务的关联' },
  'channels.binding.removed': {
    en: 'The conversation is no longer linked to a task.',
    zh: '该对话已取消与任务的关联。',
  },
  'channels.chat.direct': { en: 'Direct message in {channel}', zh: '{channel} 私聊' },
  'channels.chat.group': { en: 'Group in {channel}', zh: '{channel} 群聊' },
  'channels.chat.from': { en: '{name} in {channel}', zh: '{name}（{channel}）' },
  'channels.chat.reply': {
    en: 'Write to the agent. It answers only here, but the chat in {channel} can get its files.',
    zh: '给助手发消息。助手只在这里回复，但{channel}中的聊天可以获取其文件。',
  },
  'channels.newRequest': {
    en: '{name} would like to write to your agent',
    zh: '{name} 想与您的助手聊天',
  },
  'channels.newRequest.review': { en: 'Review', zh: '查看' },
  'channels.chatBlocked': {
    en: 'Your organisation does not allow this chat app, so this conversation cannot go on.',
    zh: '您的组织不允许使用此聊天应用，无法继续此会话。',
  },
  'channels.remoteControlUnavailable': {
    en: 'Remote control is not available for your account.',
    zh: '您的账号无法使用远程控制。',
  },

  'channels.intro': {
    en: 'Write to your agent from the chat apps that you already use. It answers there, and works on this computer.',
    zh: '在您常用的聊天应用中给助手发消息。助手会在那里回复，并在这台电脑上工作。',
  },
  'channels.list': { en: 'Your chat apps', zh: '您的聊天应用' },
  'channels.none': { en: 'No chat apps are available', zh: '没有可用的聊天应用' },
  'channels.none.text': {
    en: 'Your organisation has not released any for your account.',
    zh: '您的组织尚未为您的账号开放聊天应用。',
  },
  'channels.setUp': { en: 'Set up', zh: '设置' },
  'channels.setUpName': { en: 'Set up {name}', zh: '设置 {name}' },
  'channels.settings': { en: 'Settings', zh: '设置' },
  'channels.more': { en: 'More options for {name}', zh: '{name} 的更多操作' },
  'channels.restart': { en: 'Connect again', zh: '重新连接' },
  'channels.restartSuccess': { en: '{name} is connecting again.', zh: '{name} 正在重新连接。' },
  'channels.delete': { en: 'Remove', zh: '移除' },
  'channels.delete.title': { en: 'Remove {name}?', zh: '移除 {name}？' },
  'channels.delete.text': {
    en: 'Your agent stops answering there. The sign-in and the list of people whom you approved are deleted from this computer. The conversations stay.',
    zh: '助手将不再在那里回复，登录信息和您批准的联系人列表会从这台电脑上删除。对话会保留。',
  },
  'channels.deleteSuccess': { en: '{name} was removed.', zh: '已移除 {name}。' },
  'channels.status.unconfigured': { en: 'Not set up', zh: '未设置' },
  'channels.status.stopped': { en: 'Off', zh: '已关闭' },
  'channels.status.connecting': { en: 'Connecting', zh: '正在连接' },
  'channels.status.connected': { en: 'Connected', zh: '已连接' },
  'channels.status.failed': { en: 'Not connected', zh: '未连接' },
  'channels.connectAgain': {
    en: 'You have used this in an earlier version. Connect it again to go on.',
    zh: '您曾在旧版本中使用此应用，请重新连接以继续使用。',
  },
  'channels.retrying': {
    en: 'Not reached yet, trying again. {reason}',
    zh: '暂时无法连接，正在重试。{reason}',
  },
  'channels.failed.check': { en: 'Check the settings', zh: '检查设置' },
  'channels.purpose.slack': {
    en: 'Direct messages, channels and threads',
    zh: '私聊、频道和消息列',
  },
  'channels.purpose.msteams': { en: 'Chats and teams', zh: '聊天和团队' },
  'channels.purpose.feishu': { en: 'Direct messages and groups', zh: '私聊和群聊' },
  'channels.purpose.lark': { en: 'Direct messages and groups', zh: '私聊和群聊' },
  'channels.purpose.tamblo': { en: 'Direct messages and groups', zh: '私聊和群聊' },
  'channels.purpose.tambloGlobal': {
    en: 'For accounts outside mainland China',
    zh: '适用于中国大陆以外的账号',
  },
  'channels.purpose.corpTamblo': {
    en: 'The bot of your organisation',
    zh: '您所在组织的机器人',
  },
  'channels.purpose.weixin': { en: 'Messages from your own phone', zh: '从您的手机发消息' },
  'channels.purpose.wecomBot': { en: 'A bot in your company’s chats', zh: '企业聊天中的机器人' },
  'channels.purpose.wecom': { en: 'Questions of your customers', zh: '您客户的咨询' },
  'channels.purpose.whatsapp': { en: 'Messages to your own number', zh: '发送到您自己号码的消息' },
  'channels.purpose.dorpa': { en: 'The bot for employees', zh: '员工机器人' },

  'channels.pendingPairing.title': { en: 'Waiting for you', zh: '等待您处理' },
  'channels.pendingPairing.text': {
    en: 'People whom you approve, and everybody in an approved group, can have your agent work on this computer. Approve only those whom you know.',
    zh: '您批准的人以及获批群聊中的所有成员，都可以让助手在这台电脑上工作。请只批准您认识的人。',
  },
  'channels.pendingPairing.direct': { en: '{name} in {channel}', zh: '{channel} 中的 {name}' },
  'channels.pendingPairing.group': {
    en: 'The group “{name}” in {channel}',
    zh: '{channel} 中的群聊“{name}”',
  },
  'channels.pendingPairing.approve': { en: 'Approve', zh: '批准' },
  'channels.pendingPairing.approveName': { en: 'Approve {name}', zh: '批准 {name}' },
  'channels.pendingPairing.ignore': { en: 'Ignore', zh: '忽略' },
  'channels.pendingPairing.ignoreName': { en: 'Ignore {name}', zh: '忽略 {name}' },
  'channels.pendingPairing.approveSuccess': {
    en: 'Approved. The agent now answers the message.',
    zh: '已批准，助手会立即回复该消息。',
  },
  'channels.pendingPairing.changed': {
    en: 'This request has just changed. Look at it again.',
    zh: '该请求刚刚发生了变化，请重新查看。',
  },
  'channels.pairedSessions.title': {
    en: 'Who can write to your agent',
    zh: '可以给助手发消息的人',
  },
  'channels.pairedSessions.text': {
    en: 'Choose “This is me” for your own accounts. From there you can continue your tasks, and the agent uses what it remembers about you. Everybody else is a guest, who sees nothing of that.',
    zh: '请将您自己的账号标记为“这是我”。从这些账号可以继续您的任务，助手也会使用它对您的记忆。其他人都是访客，看不到这些内容。',
  },
  'channels.pairedSessions.unmarked': {
    en: 'Do you write to the agent yourself? Until you choose “This is me” beside your name, it treats you as a guest.',
    zh: '您自己也会给助手发消息吗？在您的名字旁选择“这是我”之前，助手会把您当作访客。',
  },
  'channels.pairedSessions.own': { en: 'You, in {channel}', zh: '您本人（{channel}）' },
  'channels.pairedSessions.markOwn': { en: 'This is me', zh: '这是我' },
  'channels.pairedSessions.markOwnName': { en: 'This is me: {name}', zh: '这是我：{name}' },
  'channels.pairedSessions.markOwn.title': {
    en: 'Is “{name}” your own account?',
    zh: '“{name}”是您自己的账号吗？',
  },
  'channels.pairedSessions.markOwn.text': {
    en: 'Whoever writes from it will have all of your rights: they can read and continue your tasks, and use what the agent remembers about you.',
    zh: '使用该账号发消息的人将拥有您的全部权限：可以查看和继续您的任务，并使用助手对您的记忆。',
  },
  'channels.pairedSessions.markOwn.words': {
    en: 'Others can use the same name. This account last wrote: “{words}”',
    zh: '其他人也可以使用相同的名字。该账号最近发送的消息：“{words}”',
  },
  'channels.pairedSessions.unmarkOwn': { en: 'Not me', zh: '不是我' },
  'channels.pairedSessions.unmarkOwnName': { en: 'Not me: {name}', zh: '不是我：{name}' },
  'channels.pairedSessions.person': { en: 'Person in {channel}', zh: '{channel} 联系人' },
  'channels.pairedSessions.group': { en: 'Group in {channel}', zh: '{channel} 群聊' },
  'channels.pairedSessions.unpair': { en: 'Remove', zh: '移除' },
  'channels.pairedSessions.unpairName': { en: 'Remove {name}', zh: '移除 {name}' },
  'channels.pairedSessions.unpair.title': { en: 'Remove {name}?', zh: '移除 {name}？' },
  'channels.pairedSessions.unpair.text': {
    en: 'The agent no longer answers there. A new message asks for your approval again.',
    zh: '助手将不再在那里回复。对方再次发消息时，会重新请求您批准。',
  },
  'channels.pairedSessions.unpairSuccess': { en: 'Removed.', zh: '已移除。' },
  'channels.pairedSessions.unpairFailed': {
    en: 'This could not be removed. Try again.',
    zh: '移除失败，请重试。',
  },
  'channels.pairingCode': { en: 'Invite somebody', zh: '邀请他人' },
  'channels.pairingCode.title': {
    en: 'Invite somebody in {channel}',
    zh: '在 {channel} 中邀请他人',
  },
  'channels.pairingCode.text': {
    en: 'Send this code to the agent in {channel}, or have somebody else send it. Whoever sends it first may write to your agent.',
    zh: '在 {channel} 中把此代码发给助手，或让他人发送。最先发送代码的人可以给助手发消息。',
  },
  'channels.pairingCode.expires': { en: 'Valid until {time}', zh: '有效期至 {time}' },
  'channels.pairingCode.copy': { en: 'Copy the code', zh: '复制代码' },

  'channels.access': { en: 'Who may write to your agent', zh: '谁可以给助手发消息' },
  'channels.access.pairing': { en: 'People whom you approve', zh: '您批准的人' },
  'channels.access.pairing.text': {
    en: 'You are asked when somebody writes for the first time. Recommended.',
    zh: '有人首次发消息时会询问您。推荐使用。',
  },
  'channels.access.open': { en: 'Everybody who finds the agent', zh: '任何能找到助手的人' },
  'channels.access.open.text': {
    en: 'They can have it work with the files on this computer.',
    zh: '他们可以让助手处理这台电脑上的文件。',
  },
  'channels.save': { en: 'Save', zh: '保存' },
  'channels.connect': { en: 'Connect', zh: '连接' },
  'channels.optional': { en: 'Optional', zh: '选填' },
  'channels.storedSecret': {
    en: 'Stored. Leave empty to keep it.',
    zh: '已保存。留空则保持不变。',
  },
  'channels.way.qr': { en: 'Scan a code', zh: '扫码' },
  'channels.way.manual': { en: 'Enter by hand', zh: '手动填写' },
  'channels.qr.alt': { en: 'Code to scan with {name}', zh: '用 {name} 扫描的二维码' },
  'channels.qr.renew': { en: 'Show a new code', zh: '显示新的二维码' },
  'channels.gone': {
    en: 'This chat app is not available for your account.',
    zh: '您的账号无法使用此聊天应用。',
  },
  'channels.noServers': channelsCoreTexts['channels.unavailable.no-servers'],
  'channels.secretMissing': {
    en: 'The stored secret can’t be read. Enter it again.',
    zh: '无法读取已保存的密钥，请重新输入。',
  },
  'channels.settingsChanged': {
    en: 'The settings have just changed. Try again.',
    zh: '设置刚刚发生了变化，请重试。',
  },

  'channels.slack.text': {
    en: 'Your agent gets an app of its own in your workspace. This takes about five minutes.',
    zh: '您的助手将在工作区中拥有自己的应用，设置大约需要五分钟。',
  },
  'channels.slack.connectedAs': {
    en: 'Connected to {team} as “{bot}”. Enter new tokens only to replace the stored ones.',
    zh: '已作为“{bot}”连接到 {team}。仅在需要更换令牌时填写新令牌。',
  },
  'channels.slack.create': {
    en: 'Create the app in Slack. Everything is filled in already: choose your workspace, “Next”, and “Create”.',
    zh: '在 Slack 中创建应用。所有内容均已填好：选择您的工作区，然后依次点击“Next”和“Create”。',
  },
  'channels.slack.create.open': { en: 'Create the app', zh: '创建应用' },
  'channels.slack.manifest': { en: 'Nothing is filled in?', zh: '页面上没有内容？' },
  'channels.slack.manifest.text': {
    en: 'Choose “From a manifest” in Slack, and paste this manifest.',
    zh: '请在 Slack 中选择“From a manifest”，并粘贴此清单（manifest）。',
  },
  'channels.slack.manifest.copy': { en: 'Copy the manifest', zh: '复制清单' },
  'channels.slack.install': {
    en: 'On the page “Install App”, install it in your workspace. Then copy the “Bot User OAuth Token” and paste it here.',
    zh: '在“Install App”页面将应用安装到工作区，然后复制“Bot User OAuth Token”并粘贴到这里。',
  },
  'channels.slack.appToken.step': {
    en: 'On the page “Basic Information”, under “App-Level Tokens”, generate a token with the scope “connections:write”. Paste it here.',
    zh: '在“Basic Information”页面的“App-Level Tokens”下，生成一个带有“connections:write”权限的令牌，并粘贴到这里。',
  },
  'channels.slack.botToken': { en: 'Bot User OAuth Token', zh: 'Bot User OAuth Token' },
  'channels.slack.botToken.invalid': {
    en: 'Paste the token that begins with “xoxb-”.',
    zh: '请粘贴以“xoxb-”开头的令牌。',
  },
  'channels.slack.appToken': { en: 'App-Level Token', zh: 'App-Level Token' },
  'channels.slack.appToken.invalid': {
    en: 'Paste the token that begins with “xapp-”.',
    zh: '请粘贴以“xapp-”开头的令牌。',
  },
  'channels.slack.savedPairingHint': {
    en: 'Then approve the request on this page.',
    zh: '然后在此页面批准请求。',
  },
  'channels.slack.saved': {
    en: 'Connected to {team}. Write to “{bot}” there.',
    zh: '已连接到 {team}。请在那里给“{bot}”发消息。',
  },

  'channels.msteams.text': {
    en: 'Your agent gets a bot of its own in Microsoft Teams. You may need your administrator for this.',
    zh: '您的助手将在 Microsoft Teams 中拥有自己的机器人。您可能需要管理员协助。',
  },
  'channels.msteams.gateway': {
    en: 'Ask your administrator for the address of the gateway that passes messages from Microsoft Teams on to this computer.',
    zh: '请向管理员索取网关地址。该网关会将 Microsoft Teams 的消息转发到这台电脑。',
  },
  'channels.msteams.bot': {
    en: 'In the Azure portal, create an “Azure Bot” with the type “Single Tenant”.',
    zh: '在 Azure 门户中创建类型为“单租户”的“Azure 机器人”。',
  },
  'channels.msteams.bot.open': { en: 'Open the Azure portal', zh: '打开 Azure 门户' },
  'channels.msteams.endpoint': {
    en: 'On the page “Configuration” of the bot, enter this messaging endpoint.',
    zh: '在机器人的“配置”页面填写此消息传送终结点。',
  },
  'channels.msteams.channel': {
    en: 'On the page “Channels” of the bot, add Microsoft Teams. Later, “Open in Teams” there leads to the bot.',
    zh: '在机器人的“频道”页面添加 Microsoft Teams。之后可通过该页面的“在 Teams 中打开”找到机器人。',
  },
  'channels.msteams.paste': {
    en: 'Copy both IDs from the page “Configuration”. Under “Manage Password” there, create a client secret and copy its value.',
    zh: '从“配置”页面复制两个 ID。然后在该页面的“管理密码”中创建客户端密码，并复制它的“值”。',
  },
  'channels.msteams.dialog.appId': { en: 'Microsoft App ID', zh: 'Microsoft 应用 ID' },
  'channels.msteams.dialog.appId.error': {
    en: 'An ID looks like 1b2c3d4e-0000-4000-8000-000000000001.',
    zh: 'ID 的格式类似 1b2c3d4e-0000-4000-8000-000000000001。',
  },
  'channels.msteams.dialog.tenantId': { en: 'App Tenant ID', zh: '应用租户 ID' },
  'channels.msteams.dialog.tenantId.error': {
    en: 'An ID looks like 1b2c3d4e-0000-4000-8000-000000000001.',
    zh: 'ID 的格式类似 1b2c3d4e-0000-4000-8000-000000000001。',
  },
  'channels.msteams.dialog.appPassword': {
    en: 'Value of the client secret',
    zh: '客户端密码的值',
  },
  'channels.msteams.dialog.appPassword.required': {
    en: 'Enter the value of the client secret.',
    zh: '请填写客户端密码的值。',
  },
  'channels.msteams.dialog.appPassword.invalid': {
    en: 'This is not the password. Copy the column “Value” of the client secret.',
    zh: '这不是密码。请复制客户端密码的“值”一栏。',
  },
  'channels.msteams.dialog.gatewayUrl': { en: 'Gateway address', zh: '网关地址' },
  'channels.msteams.dialog.gatewayUrl.required': {
    en: 'Enter the address. It begins with “https://”.',
    zh: '请填写以“https://”开头的地址。',
  },
  'channels.msteams.dialog.gatewayUrl.hint': {
    en: 'Only if your organisation runs its own.',
    zh: '仅在您的组织使用自建网关时填写。',
  },
  'channels.msteams.dialog.autoApprove': {
    en: 'Answer in every team that adds the bot',
    zh: '在所有添加了机器人的团队中回复',
  },
  'channels.msteams.dialog.autoApprove.text': {
    en: 'Otherwise you approve each team.',
    zh: '关闭时，需要您逐个批准团队。',
  },
  'channels.msteams.dialog.saveSuccess': {
    en: 'Microsoft Teams is set up.',
    zh: 'Microsoft Teams 已设置完成。',
  },
  'channels.msteams.dialog.saveError': {
    en: 'Microsoft Teams could not be set up. Check the values and try again.',
    zh: 'Microsoft Teams 设置失败。请检查填写的内容后重试。',
  },
  'channels.msteams.dialog.gateway.title': { en: 'Use {host}?', zh: '使用 {host}？' },
  'channels.msteams.dialog.gateway.text': {
    en: 'Your Teams messages and a token of your account are sent to {host}. Continue only if your organisation runs it.',
    zh: '您的 Teams 消息和账号令牌将发送到 {host}。请仅在该地址由您的组织管理时继续。',
  },
  'channels.msteams.dialog.gateway.accept': { en: 'Use this gateway', zh: '使用此网关' },

  'channels.feishuDialog.text': {
    en: 'This creates a bot that speaks for your agent.',
    zh: '将创建一个代表您的助手的机器人。',
  },
  'channels.feishuDialog.qrWaiting': {
    en: 'Scan the code with {name} on your phone, and confirm there.',
    zh: '请用手机上的{name}扫码并确认。',
  },
  'channels.feishuDialog.create': {
    en: 'On {name}’s developer page, create a “Custom App” and add the capability “Bot”.',
    zh: '在{name}开放平台创建“企业自建应用”，并添加“机器人”能力。',
  },
  'channels.feishuDialog.create.open': { en: 'Open the developer page', zh: '打开开放平台' },
  'channels.feishuDialog.permissions': {
    en: 'On the page “Permissions & Scopes”, add these permissions.',
    zh: '在“权限管理”页面开通以下权限。',
  },
  'channels.feishuDialog.permissions.copy': { en: 'Copy the permissions', zh: '复制权限' },
  'channels.feishuDialog.rest': {
    en: '{name} is connected. Now finish the bot on the developer page.',
    zh: '{name}已连接。请在开放平台完成机器人的设置。',
  },
  'channels.feishuDialog.events': {
    en: 'On the page “Events & Callbacks”, receive both events and callbacks “through persistent connection”, and add these.',
    zh: '在“事件与回调”页面，将事件和回调的订阅方式都设为“使用长连接接收”，并添加以下内容。',
  },
  'channels.feishuDialog.publish': {
    en: 'On the page “Version Management & Release”, create a version and release it. Then write to the bot in {name}.',
    zh: '在“版本管理与发布”页面创建版本并发布，然后在{name}中给机器人发消息。',
  },
  'channels.feishuDialog.paste': {
    en: 'Copy both values from the page “Credentials & Basic Info”, and connect.',
    zh: '从“凭证与基础信息”页面复制这两项，然后连接。',
  },
  'channels.feishuDialog.appId': { en: 'App ID', zh: 'App ID' },
  'channels.feishuDialog.appId.invalid': {
    en: 'Enter the ID that begins with “cli_”.',
    zh: '请填写以“cli_”开头的 ID。',
  },
  'channels.feishuDialog.appSecret': { en: 'App Secret', zh: 'App Secret' },
  'channels.feishuDialog.appSecret.required': {
    en: 'Enter the App Secret.',
    zh: '请填写 App Secret。',
  },
  'channels.feishuDialog.saved': { en: '{name} is set up.', zh: '{name}已设置完成。' },

  'channels.tambloDialog.text': {
    en: 'This creates a bot that speaks for your agent.',
    zh: '将创建一个代表您的助手的机器人。',
  },
  'channels.tambloDialog.qrLoading': { en: 'Getting a code…', zh: '正在获取二维码…' },
  'channels.tambloDialog.qrWaiting': {
    en: 'Open Tamblo on your phone and scan the code.',
    zh: '请打开手机上的坦博并扫码。',
  },
  'channels.tambloGlobalDialog.qrWaiting': {
    en: 'Open Tamblo International on your phone and scan the code.',
    zh: '请打开手机上的坦博国际版并扫码。',
  },
  'channels.corpTambloDialog.qrWaiting': {
    en: 'Scan the code with the Tamblo account of your organisation.',
    zh: '请用您组织的坦博账号扫码。',
  },
  'channels.tambloDialog.qrConfirmed': {
    en: 'The bot is ready. Choose who may write to it, and connect.',
    zh: '机器人已就绪。请选择谁可以发消息，然后连接。',
  },
  'channels.tambloDialog.qrExpired': { en: 'The code has expired.', zh: '二维码已过期。' },
  'channels.tambloDialog.qrDenied': {
    en: 'The request was refused on the phone.',
    zh: '手机上已拒绝该请求。',
  },
  'channels.tambloDialog.qrFailed': {
    en: 'No code could be shown. Check your connection and try again.',
    zh: '无法显示二维码。请检查网络后重试。',
  },
  'channels.tambloDialog.saved': { en: 'Tamblo is connected.', zh: '坦博已连接。' },
  'channels.tambloGlobalDialog.saved': {
    en: 'Tamblo International is connected.',
    zh: '坦博国际版已连接。',
  },
  'channels.corpTambloDialog.saved': {
    en: 'The bot of your organisation is connected.',
    zh: '您组织的机器人已连接。',
  },
  'channels.tambloDialog.savedPairingHint': {
    en: 'Write to the bot. Then approve the request here.',
    zh: '请给机器人发一条消息，然后在这里批准请求。',
  },
  'channels.tambloDialog.saveFailed': {
    en: 'Tamblo could not be connected. Try again.',
    zh: '坦博连接失败，请重试。',
  },
  'channels.tambloGlobalDialog.saveFailed': {
    en: 'Tamblo International could not be connected. Try again.',
    zh: '坦博国际版连接失败，请重试。',
  },
  'channels.corpTambloDialog.saveFailed': {
    en: 'The bot of your organisation could not be connected. Try again.',
    zh: '您组织的机器人连接失败，请重试。',
  },
  'channels.tambloDialog.connectedAs': {
    en: 'Connected as {id}. Scan a new code to use another bot.',
    zh: '已连接：{id}。如需更换机器人，请扫描新的二维码。',
  },

  'channels.weixinDialog.text': {
    en: 'Scan the code with WeChat on your phone. Only you can write to the agent there.',
    zh: '用手机微信扫描二维码。只有您本人可以在那里给助手发消息。',
  },
  'channels.weixinDialog.qrScanned': {
    en: 'Scanned. Confirm on your phone.',
    zh: '已扫码，请在手机上确认。',
  },
  'channels.weixinDialog.qrConfirmed': { en: 'WeChat is connected.', zh: '微信已连接。' },
  'channels.weixinDialog.qrExpired': { en: 'The code has expired.', zh: '二维码已过期。' },
  'channels.weixinDialog.verifyCodePrompt': {
    en: 'Enter the digits that your phone shows.',
    zh: '请输入手机上显示的数字。',
  },
  'channels.weixinDialog.verifyCodeBlocked': {
    en: 'Too many wrong digits. Show a new code and try again.',
    zh: '数字错误次数过多。请显示新的二维码后重试。',
  },
  'channels.weixinDialog.qrFailed': {
    en: 'WeChat does not answer. Check your connection and try again.',
    zh: '微信没有响应。请检查网络后重试。',
  },
  'channels.weixinDialog.verifyCode': { en: 'Digits on your phone', zh: '手机上的数字' },
  'channels.weixinDialog.verify': { en: 'Confirm', zh: '确认' },

  'channels.wecomBotDialog.text': {
    en: 'This creates a bot that speaks for your agent.',
    zh: '将创建一个代表您的助手的机器人。',
  },
  'channels.wecomBotDialog.access': {
    en: 'Whoever can use the bot in WeCom can have your agent work on this computer.',
    zh: '在企业微信中可以使用该机器人的人，都可以让助手在这台电脑上工作。',
  },
  'channels.wecomBotDialog.qrLoading': { en: 'Getting a code…', zh: '正在获取二维码…' },
  'channels.wecomBotDialog.qrWaiting': {
    en: 'Open WeCom on your phone and scan the code.',
    zh: '请打开手机上的企业微信并扫码。',
  },
  'channels.wecomBotDialog.qrSuccess': { en: 'WeCom is set up.', zh: '企业微信已设置完成。' },
  'channels.wecomBotDialog.qrTimeout': { en: 'The code has expired.', zh: '二维码已过期。' },
  'channels.wecomBotDialog.qrFailed': {
    en: 'No bot could be created. Try again, or enter one by hand.',
    zh: '机器人创建失败。请重试，或手动填写。',
  },
  'channels.wecomBotDialog.create': {
    en: 'In WeCom, open “Workbench”, “Smart robot”, and create a bot in API mode with a long connection.',
    zh: '在企业微信中打开“工作台 > 智能机器人”，以“API 模式”和“长连接”方式创建机器人。',
  },
  'channels.wecomBotDialog.paste': {
    en: 'Copy the Bot ID and the Secret from the page of the bot.',
    zh: '从机器人页面复制 Bot ID 和 Secret。',
  },
  'channels.wecomBotDialog.botId': { en: 'Bot ID', zh: 'Bot ID' },
  'channels.wecomBotDialog.secret': { en: 'Secret', zh: 'Secret' },
  'channels.wecomBotDialog.wsUrl': { en: 'Connection address', zh: '连接地址' },
  'channels.wecomBotDialog.wsUrl.hint': {
    en: 'Only if your company runs its own WeCom.',
    zh: '仅在您的企业使用私有部署时填写。',
  },
  'channels.wecomBotDialog.botIdRequired': { en: 'Enter the Bot ID.', zh: '请填写 Bot ID。' },
  'channels.wecomBotDialog.secretRequired': { en: 'Enter the Secret.', zh: '请填写 Secret。' },
  'channels.wecomBotDialog.wsUrlInvalid': {
    en: 'The connection address begins with “wss://”.',
    zh: '连接地址以“wss://”开头。',
  },
  'channels.wecomBotDialog.saved': { en: 'WeCom is set up.', zh: '企业微信已设置完成。' },
  'channels.wecomBotDialog.saveFailed': {
    en: 'WeCom could not be set up. Try again.',
    zh: '企业微信设置失败，请重试。',
  },

  'channels.whatsapp.dialog.text': {
    en: 'On your phone, open WhatsApp, “Linked devices”, “Link a device”, and scan the code.',
    zh: '在手机上打开 WhatsApp 的“已关联设备”，点“关联设备”并扫描二维码。',
  },
  'channels.whatsapp.dialog.qrConfirmed': { en: 'WhatsApp is connected.', zh: 'WhatsApp 已连接。' },
  'channels.whatsapp.dialog.qrExpired': { en: 'The code has expired.', zh: '二维码已过期。' },
  'channels.whatsapp.dialog.qrFailed': {
    en: 'WhatsApp does not answer. Check your connection and try again.',
    zh: 'WhatsApp 没有响应。请检查网络后重试。',
  },
  'channels.whatsapp.addOn': {
    en: 'WhatsApp needs an add-on that is not part of this application. It is free software under the licence {licence}, made by others and not by WhatsApp.',
    zh: 'WhatsApp 需要一个不属于本应用的附加组件。它是采用 {licence} 许可的自由软件，由第三方开发，并非 WhatsApp 官方产品。',
  },
  'channels.whatsapp.addOn.risk': {
    en: 'WhatsApp may block numbers that use programs of others, and everybody who writes to the number hears from the agent. Use a number that you can spare.',
    zh: 'WhatsApp 可能会封禁使用第三方程序的号码，并且给该号码发消息的人都会收到助手的回复。请使用不重要的号码。',
  },
  'channels.whatsapp.addOn.install': { en: 'Accept and install', zh: '接受并安装' },
  'channels.whatsapp.addOn.installing': { en: 'Installing the add-on…', zh: '正在安装附加组件…' },
  'channels.whatsapp.addOn.failed': {
    en: 'The add-on could not be installed. Check your connection and try again.',
    zh: '附加组件安装失败。请检查网络后重试。',
  },
  'channels.whatsapp.addOn.npmMissing': {
    en: 'The add-on could not be installed, because this computer has no npm. Install Node.js and try again.',
    zh: '附加组件安装失败：此电脑没有 npm。请安装 Node.js 后重试。',
  },
  'channels.whatsapp.addOn.remove': { en: 'Remove the add-on', zh: '移除附加组件' },
  'channels.whatsapp.addOn.remove.text': {
    en: 'WhatsApp is switched off. Your phone stays linked, so you can install the add-on again and go on.',
    zh: 'WhatsApp 将停用。手机仍保持关联，重新安装附加组件后即可继续使用。',
  },
  'channels.whatsapp.addOn.remove.action': { en: 'Remove', zh: '移除' },

  'channels.dorpaDialog.text': {
    en: 'Write to the bot “Tiroo” in Tamblo, and your own agent answers. There is nothing else to set up.',
    zh: '在坦博中给机器人“Tiroo”发消息，您自己的助手就会回复。无需其他设置。',
  },
  'channels.dorpaDialog.on': { en: 'Answer in Tiroo', zh: '在 Tiroo 中回复' },
  'channels.dorpaDialog.auth-required': {
    en: 'Sign in with your employee account first.',
    zh: '请先使用员工账号登录。',
  },
  'channels.dorpaDialog.staff-identity-missing': {
    en: 'Your account belongs to no employee.',
    zh: '您的账号未关联员工身份。',
  },
  'channels.dorpaDialog.service-unavailable': channelsCoreTexts['channels.unavailable.no-servers'],

  'connections.mobileFlow.manageDevices.timeJustNow': { en: 'Just now', zh: '刚刚' },
  'connections.mobileFlow.manageDevices.timeMinutes': {
    en: { one: '{count} minute ago', other: '{count} minutes ago' },
    zh: '{count} 分钟前',
  },
  'connections.mobileFlow.manageDevices.timeHours': {
    en: { one: '{count} hour ago', other: '{count} hours ago' },
    zh: '{count} 小时前',
  },
  'connections.mobileFlow.manageDevices.timeDays': {
    en: { one: '{count} day ago', other: '{count} days ago' },
    zh: '{count} 天前',
  },
} satisfies Texts;
