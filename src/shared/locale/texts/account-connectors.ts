import type { Texts } from '../texts.ts';

/** Texts of the screens for the user's accounts at Google and Microsoft. */
export const accountConnectorTexts = {
  'accountConnectors.group': { en: 'Mail, calendar and files', zh: '邮件、日历和文件' },
  'accountConnectors.status.setUp': { en: 'Not set up', zh: '尚未设置' },
  'accountConnectors.status.signedOut': { en: 'Not signed in', zh: '未登录' },
  'accountConnectors.status.failed': { en: 'Not working', zh: '无法工作' },
  'accountConnectors.status.off': { en: 'Off', zh: '已关闭' },
  'accountConnectors.status.signedIn': { en: 'Signed in', zh: '已登录' },

  'accountConnectors.about': { en: 'How it works', zh: '工作方式' },
  'accountConnectors.how': {
    en: 'You sign in once with your account. The agent then reads and writes only what your account may.',
    zh: '使用您的账号登录一次后，助手只能读取和写入该账号有权限的内容。',
  },
  'accountConnectors.asks': {
    en: 'Before the agent sends, shares or deletes anything, it always asks you and shows what and to whom.',
    zh: '在发送、共享或删除任何内容之前，助手都会先询问您，并显示具体内容和对象。',
  },
  'accountConnectors.notAllowed': {
    en: 'This connector is not available for your account.',
    zh: '您的账号无法使用此连接器。',
  },
  'accountConnectors.workerFailed': {
    en: 'The connector could not start.',
    zh: '连接器无法启动。',
  },
  'accountConnectors.workerFailed.details': { en: 'What went wrong', zh: '错误详情' },

  'accountConnectors.account': { en: 'Account', zh: '账号' },
  'accountConnectors.signIn.text': {
    en: 'The sign-in page opens in your browser. Your password stays there.',
    zh: '登录页面会在您的浏览器中打开，密码不会离开浏览器。',
  },
  'accountConnectors.signIn.again': { en: 'Open the page again', zh: '重新打开页面' },
  'accountConnectors.signIn.failed': {
    en: 'The sign-in failed: {reason}',
    zh: '登录失败：{reason}',
  },
  'accountConnectors.signIn.cancelled': {
    en: 'The sign-in was cancelled or took too long.',
    zh: '登录已取消或超时。',
  },
  'accountConnectors.signOutFirst': {
    en: 'Sign out before you change this.',
    zh: '请先退出登录，再更改此项。',
  },
  'accountConnectors.client': { en: 'Your own client ID', zh: '您自己的客户端 ID' },
  'accountConnectors.client.text': {
    en: 'Saved on this computer, encrypted. A new one ends the sign-in.',
    zh: '已加密保存在本机。更换后需要重新登录。',
  },
  'accountConnectors.client.change': { en: 'Change', zh: '更改' },
  'accountConnectors.remove': { en: 'Remove {service}', zh: '移除 {service}' },
  'accountConnectors.remove.text': {
    en: 'This signs you out and deletes the client ID and all settings of this connector. Nothing changes in your account.',
    zh: '将退出登录，并删除此连接器的客户端 ID 和所有设置。您的账号内容不受影响。',
  },

  'accountConnectors.use': { en: 'Let the agent use {service}', zh: '允许助手使用 {service}' },
  'accountConnectors.use.text': {
    en: 'You stay signed in while this is off.',
    zh: '关闭后仍保持登录。',
  },
  'accountConnectors.parts': { en: 'What the agent may use', zh: '助手可以使用的内容' },
  'accountConnectors.organization': { en: 'Organisation mode', zh: '组织模式' },
  'accountConnectors.organization.text': {
    en: 'Adds SharePoint, shared mailboxes, Teams and the staff directory. Needs a work or school account, and often an administrator’s consent.',
    zh: '增加 SharePoint、共享邮箱、Teams 和通讯录。需要工作或学校账号，通常还需要管理员同意。',
  },

  'accountConnectors.part.google_gmail': { en: 'Gmail', zh: 'Gmail' },
  'accountConnectors.part.google_gmail.text': {
    en: 'Find and read mail, save attachments, write drafts, sort and send mail',
    zh: '查找和阅读邮件、保存附件、撰写草稿、整理和发送邮件',
  },
  'accountConnectors.part.google_calendar': { en: 'Google Calendar', zh: 'Google 日历' },
  'accountConnectors.part.google_calendar.text': {
    en: 'See your events, find free time, book meetings and answer invitations',
    zh: '查看日程、查找空闲时间、预订会议、回复邀请',
  },
  'accountConnectors.part.google_drive': { en: 'Google Drive', zh: 'Google 云端硬盘' },
  'accountConnectors.part.google_drive.text': {
    en: 'Find, read, upload, organise and share files',
    zh: '查找、阅读、上传、整理和共享文件',
  },
  'accountConnectors.part.google_docs': { en: 'Google Docs', zh: 'Google 文档' },
  'accountConnectors.part.google_docs.text': {
    en: 'Read, create and edit documents',
    zh: '阅读、创建和编辑文档',
  },
  'accountConnectors.part.google_sheets': { en: 'Google Sheets', zh: 'Google 表格' },
  'accountConnectors.part.google_sheets.text': {
    en: 'Read, create and edit spreadsheets',
    zh: '阅读、创建和编辑电子表格',
  },
  'accountConnectors.part.google_slides': { en: 'Google Slides', zh: 'Google 幻灯片' },
  'accountConnectors.part.google_slides.text': {
    en: 'Read, create and edit presentations',
    zh: '阅读、创建和编辑演示文稿',
  },
  'accountConnectors.part.ms_mail': { en: 'Outlook mail', zh: 'Outlook 邮件' },
  'accountConnectors.part.ms_mail.text': {
    en: 'Find and read mail, save attachments, write drafts, sort and send mail, set automatic replies',
    zh: '查找和阅读邮件、保存附件、撰写草稿、整理和发送邮件、设置自动答复',
  },
  'accountConnectors.part.ms_calendar': { en: 'Outlook calendar', zh: 'Outlook 日历' },
  'accountConnectors.part.ms_calendar.text': {
    en: 'See your events, find free time, book meetings and answer invitations',
    zh: '查看日程、查找空闲时间、预订会议、回复邀请',
  },
  'accountConnectors.part.ms_contacts': { en: 'Contacts', zh: '联系人' },
  'accountConnectors.part.ms_contacts.text': {
    en: 'Find, add and change contacts',
    zh: '查找、添加和更改联系人',
  },
  'accountConnectors.part.ms_todo': { en: 'To Do', zh: 'To Do 待办' },
  'accountConnectors.part.ms_todo.text': {
    en: 'See, add and complete your tasks',
    zh: '查看、添加和完成待办任务',
  },
  'accountConnectors.part.ms_notes': { en: 'OneNote', zh: 'OneNote' },
  'accountConnectors.part.ms_notes.text': {
    en: 'Read and write pages in your notebooks',
    zh: '阅读和编写笔记本中的页面',
  },
  'accountConnectors.part.ms_files': { en: 'OneDrive', zh: 'OneDrive' },
  'accountConnectors.part.ms_files.text': {
    en: 'Find, read, upload, organise and share files',
    zh: '查找、阅读、上传、整理和共享文件',
  },
  'accountConnectors.part.ms_sharepoint': { en: 'SharePoint', zh: 'SharePoint' },
  'accountConnectors.part.ms_sharepoint.text': {
    en: 'Find sites, read lists, and read and upload files',
    zh: '查找站点、阅读列表、阅读和上传文件',
  },
  'accountConnectors.part.ms_shared_mailbox': { en: 'Shared mailboxes', zh: '共享邮箱' },
  'accountConnectors.part.ms_shared_mailbox.text': {
    en: 'Read, sort and answer mail in mailboxes that you share with others',
    zh: '阅读、整理和回复共享邮箱中的邮件',
  },
  'accountConnectors.part.ms_teams': { en: 'Teams', zh: 'Teams' },
  'accountConnectors.part.ms_teams.text': {
    en: 'Read chats and channels, and post messages',
    zh: '阅读聊天和频道、发布消息',
  },
  'accountConnectors.part.ms_directory': { en: 'Staff directory', zh: '组织通讯录' },
  'accountConnectors.part.ms_directory.text': {
    en: 'Find colleagues and groups',
    zh: '查找同事和群组',
  },
  'accountConnectors.part.ms_search': { en: 'Microsoft Search', zh: 'Microsoft 搜索' },
  'accountConnectors.part.ms_search.text': {
    en: 'Search mail, events and files at once',
    zh: '同时搜索邮件、日程和文件',
  },

  'accountConnectors.setUp.text': {
    en: 'The agent reaches your account through a client ID of your own. Creating one is free and takes about five minutes.',
    zh: '助手通过您自己的客户端 ID 访问您的账号。创建是免费的，大约需要五分钟。',
  },
  'accountConnectors.setUp.save': { en: 'Save and continue', zh: '保存并继续' },
  'accountConnectors.setUp.clientId': { en: 'Client ID', zh: '客户端 ID' },
  'accountConnectors.setUp.clientSecret': { en: 'Client secret', zh: '客户端密钥' },
  'accountConnectors.setUp.directory': { en: 'Directory (tenant) ID', zh: '目录（租户）ID' },
  'accountConnectors.setUp.google.clientId.invalid': {
    en: 'A client ID ends with “.apps.googleusercontent.com”. Copy it from the client that you created.',
    zh: '客户端 ID 以“.apps.googleusercontent.com”结尾，请从您创建的客户端复制。',
  },
  'accountConnectors.setUp.google.clientSecret.invalid': {
    en: 'Copy the client secret. Google shows it beside the client ID.',
    zh: '请复制客户端密钥，它显示在客户端 ID 旁边。',
  },
  'accountConnectors.setUp.microsoft.clientId.invalid': {
    en: 'A client ID looks like 1b2c3d4e-0000-0000-0000-000000000000. Copy it from the overview of your registration.',
    zh: '客户端 ID 的格式类似 1b2c3d4e-0000-0000-0000-000000000000，请从注册的“概述”页复制。',
  },
  'accountConnectors.setUp.microsoft.directory.invalid': {
    en: 'Copy the directory ID, which is another line than the client ID, or enter your organisation’s domain.',
    zh: '请复制目录 ID（与客户端 ID 不在同一行），或输入您组织的域名。',
  },

  'accountConnectors.google.project': {
    en: 'Create a project in Google Cloud. Any name will do.',
    zh: '在 Google Cloud 中创建一个项目，名称随意。',
  },
  'accountConnectors.google.project.open': { en: 'Create a project', zh: '创建项目' },
  'accountConnectors.google.apis': {
    en: 'Enable the six APIs that the agent uses: Gmail, Calendar, Drive, Docs, Sheets and Slides.',
    zh: '启用助手使用的六个 API：Gmail、日历、云端硬盘、文档、表格和幻灯片。',
  },
  'accountConnectors.google.apis.open': { en: 'Enable the APIs', zh: '启用 API' },
  'accountConnectors.google.consent': {
    en: 'Set up the consent screen: choose the audience “External” and add your own address under “Test users”. Google ends a test user’s sign-in after seven days; “Publish app” prevents that.',
    zh: '设置权限请求页面：受众群体选择“外部”，并在“测试用户”中添加您自己的邮箱地址。测试用户的登录会在七天后失效，点击“发布应用”可避免。',
  },
  'accountConnectors.google.consent.open': {
    en: 'Open the consent screen',
    zh: '打开权限请求页面',
  },
  'accountConnectors.google.client': {
    en: 'Create a client of the type “Desktop app”.',
    zh: '创建类型为“桌面应用”的客户端。',
  },
  'accountConnectors.google.client.open': { en: 'Create a client', zh: '创建客户端' },
  'accountConnectors.google.paste': {
    en: 'Paste the client’s ID and secret here.',
    zh: '将客户端的 ID 和密钥粘贴到这里。',
  },

  'accountConnectors.microsoft.kind': { en: 'Kind of account', zh: '账号类型' },
  'accountConnectors.microsoft.kind.personal': { en: 'Personal account', zh: '个人账号' },
  'accountConnectors.microsoft.kind.personal.text': {
    en: 'For example an address at outlook.com or hotmail.com',
    zh: '例如 outlook.com 或 hotmail.com 邮箱',
  },
  'accountConnectors.microsoft.kind.organization': {
    en: 'Work or school account',
    zh: '工作或学校账号',
  },
  'accountConnectors.microsoft.kind.organization.text': {
    en: 'Your organisation may reserve the registration for its administrators',
    zh: '您的组织可能只允许管理员进行注册',
  },
  'accountConnectors.microsoft.kind.china': {
    en: 'Work or school account in China (21Vianet)',
    zh: '工作或学校账号（世纪互联）',
  },
  'accountConnectors.microsoft.kind.china.text': {
    en: 'Microsoft 365 as operated by 21Vianet, with its own accounts',
    zh: '世纪互联运营的 Microsoft 365，账号独立',
  },
  'accountConnectors.microsoft.register.open': { en: 'Open app registrations', zh: '打开应用注册' },
  'accountConnectors.microsoft.register.personal': {
    en: 'Choose “New registration” in Microsoft Entra. Any name will do. Under “Supported account types”, choose one that includes personal Microsoft accounts.',
    zh: '在 Microsoft Entra 中选择“新注册”，名称随意。在“支持的账户类型”中选择包含个人 Microsoft 账户的选项。',
  },
  'accountConnectors.microsoft.register.organization': {
    en: 'Choose “New registration” in Microsoft Entra. Any name will do. Keep “Accounts in this organizational directory only”.',
    zh: '在 Microsoft Entra 中选择“新注册”，名称随意。保留“仅此组织目录中的账户”。',
  },
  'accountConnectors.microsoft.redirect': {
    en: 'Under “Authentication”, add the platform “Mobile and desktop applications” with this redirect address:',
    zh: '在“身份验证”中添加平台“移动和桌面应用程序”，并填写以下重定向地址：',
  },
  'accountConnectors.microsoft.redirect.copy': { en: 'Copy the address', zh: '复制地址' },
  'accountConnectors.microsoft.rights': {
    en: 'Under “API permissions”, add these delegated permissions of Microsoft Graph:',
    zh: '在“API 权限”中添加以下 Microsoft Graph 委托权限：',
  },
  'accountConnectors.microsoft.rights.consent': {
    en: 'If your organisation requires it, have an administrator consent to them.',
    zh: '如果您的组织有要求，请让管理员同意这些权限。',
  },
  'accountConnectors.microsoft.paste.personal': {
    en: 'Paste the “Application (client) ID” from the overview here.',
    zh: '将“概述”页中的“应用程序(客户端) ID”粘贴到这里。',
  },
  'accountConnectors.microsoft.paste.organization': {
    en: 'Paste the “Application (client) ID” and the “Directory (tenant) ID” from the overview here.',
    zh: '将“概述”页中的“应用程序(客户端) ID”和“目录(租户) ID”粘贴到这里。',
  },
} satisfies Texts;
