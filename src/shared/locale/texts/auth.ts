import type { Texts } from '../texts.ts';

/** Texts for signing in and out. The key of a failure is `auth.failure.` followed by the error code. */
export const authTexts = {
  'auth.signIn': { en: 'Sign in', zh: '登录' },
  'auth.signOut': { en: 'Sign out', zh: '退出登录' },
  'auth.signOut.confirm.title': { en: 'Sign out?', zh: '退出登录？' },
  'auth.signOut.confirm.text': {
    en: {
      one: '{count} task or upload is still running and will be stopped.',
      other: '{count} tasks or uploads are still running and will be stopped.',
    },
    zh: '仍有 {count} 个任务或上传正在进行，退出后将停止。',
  },
  'auth.signOut.confirm.action': { en: 'Stop and sign out', zh: '停止并退出' },
  'auth.useQrCode': { en: 'Scan a QR code', zh: '扫码登录' },
  'auth.useOrganization': { en: 'Use your organisation’s account', zh: '使用企业账号' },
  'auth.rename.title': { en: 'Change name', zh: '修改名字' },
  'auth.rename.label': { en: 'Your name', zh: '您的名字' },
  'auth.rename.required': { en: 'Enter a name.', zh: '请输入名字。' },
  'auth.rename.save': { en: 'Save', zh: '保存' },
  'auth.waiting': {
    en: 'Finish signing in on the page that has just opened.',
    zh: '请在刚打开的页面中完成登录。',
  },
  'auth.openAgain': { en: 'Open the sign-in page again', zh: '重新打开登录页面' },
  'auth.expired': {
    en: 'Your sign-in has ended. Sign in again to continue where you were.',
    zh: '登录已失效。重新登录后可继续之前的工作。',
  },
  'auth.unverified': {
    en: 'Your account has not been confirmed for a month. Connect to the network, then try again.',
    zh: '您的账号已有一个月未经确认。请连接网络后重试。',
  },
  'auth.accessDenied': {
    en: 'Your organisation does not allow this account to use NuvikWork. Ask its administrator, or sign in with another account.',
    zh: '您的组织未允许此账号使用努维办公。请联系管理员，或使用其他账号登录。',
  },

  'auth.requestSeat': { en: 'Ask for access', zh: '申请使用权限' },
  'auth.seatRequested': {
    en: 'Your administrator has been asked. You can continue as soon as they agree.',
    zh: '已向管理员提交申请，通过后即可继续使用。',
  },
  'auth.organization.label': { en: 'Work email or sign-in domain', zh: '工作邮箱或登录域名' },
  'auth.organization.hint': {
    en: 'Leave it empty if your administrator gave you none.',
    zh: '如果管理员未提供，请留空。',
  },
  'auth.window.loading': { en: 'Opening the sign-in page…', zh: '正在打开登录页…' },
  'auth.window.failed': { en: 'The sign-in page could not be loaded', zh: '登录页面加载失败' },
  'auth.window.failed.load': {
    en: 'Check your network and try again, or sign in with your default browser.',
    zh: '请检查网络后重试，或改在默认浏览器里完成登录。',
  },
  'auth.window.failed.certificate': {
    en: 'Its certificate could not be verified. Ask your administrator before you go on.',
    zh: '登录页的证书未通过验证，页面未加载。请先联系管理员确认。',
  },
  'auth.window.failed.internal': {
    en: 'Something went wrong before the page was opened. Try again, or sign in with your default browser.',
    zh: '打开登录页前发生内部错误，请重试，或改在默认浏览器里完成登录。',
  },
  'auth.window.openInBrowser': { en: 'Use the default browser', zh: '在默认浏览器中登录' },
  'auth.quotaCycleUnavailable': {
    en: 'The date of the next reset is not available.',
    zh: '暂时无法获取额度重置时间。',
  },

  'auth.switch.row': { en: 'Work as', zh: '当前身份' },
  'auth.switch.title': { en: 'Each has its own tasks', zh: '任务相互独立' },
  'auth.switch.personal': { en: 'Personal', zh: '个人' },
  'auth.switch.confirm.title': { en: 'Switch to {name}?', zh: '切换到{name}？' },
  'auth.switch.confirm.text': {
    en: {
      one: '{count} task or upload is still running and will be stopped. You find your tasks again when you switch back.',
      other:
        '{count} tasks or uploads are still running and will be stopped. You find your tasks again when you switch back.',
    },
    zh: '仍有 {count} 个任务或上传正在进行，切换后将停止。切换回来后仍可查看任务。',
  },
  'auth.switch.confirm.action': { en: 'Stop and switch', zh: '停止并切换' },
  'auth.switch.tasksStarted': {
    en: 'Another task has just started. Switch again to stop it.',
    zh: '刚有新任务开始运行。请再次切换以停止它。',
  },

  'auth.forceLogout.title': { en: 'You have been signed out', zh: '您已被退出登录' },
  'auth.forceLogout.acknowledge': { en: 'OK', zh: '知道了' },
  'auth.forceLogout.trustedDeviceDenied': {
    en: 'Your organisation no longer allows this device. Ask its administrator.',
    zh: '您的组织已不再允许使用此设备，请联系管理员。',
  },
  'auth.forceLogout.accountDisabled': {
    en: 'Your account has been disabled. Ask your administrator.',
    zh: '您的账号已被停用，请联系管理员。',
  },
  'auth.forceLogout.connectionMissing': {
    en: 'Your organisation’s single sign-on is not set up. Ask its administrator.',
    zh: '您的组织尚未配置单点登录，请联系管理员。',
  },
  'auth.forceLogout.accountDeleted': {
    en: 'Your account has been deleted.',
    zh: '您的账号已被删除。',
  },

  'auth.device.title': { en: 'This device needs approval', zh: '此设备需要审批' },
  'auth.device.can_request': {
    en: 'Your organisation allows only devices that it has approved. You can ask for approval now.',
    zh: '您的组织仅允许使用已批准的设备。您可以现在提交申请。',
  },
  'auth.device.blocked': {
    en: 'Your organisation does not allow this device. Ask its administrator.',
    zh: '您的组织不允许使用此设备，请联系管理员。',
  },
  'auth.device.pending': {
    en: 'Your request is waiting for an administrator. This message goes away when they approve it.',
    zh: '申请正在等待管理员审批，通过后此提示将自动消失。',
  },
  'auth.device.approved': {
    en: 'Your request was approved. Checking this device again…',
    zh: '申请已通过，正在重新检查此设备…',
  },
  'auth.device.rejected': { en: 'Your request was declined.', zh: '您的申请已被拒绝。' },
  'auth.device.request': { en: 'Ask for approval', zh: '申请审批' },
  'auth.device.check': { en: 'Check again', zh: '重新检查' },

  'auth.failure.LOGIN_METHOD_NOT_ALLOWED': {
    en: 'Your organisation does not allow this way to sign in. Choose another one.',
    zh: '您的组织不允许使用此登录方式，请选择其他方式。',
  },
  'auth.failure.PREMIUM_ORGANIZATION_UNKNOWN': {
    en: 'No organisation was found for this address. Check it, or ask your administrator for the sign-in domain.',
    zh: '未找到该地址对应的组织。请检查输入，或向管理员索取登录域名。',
  },
  'auth.failure.PREMIUM_ACCOUNT_BASE_MISSING': {
    en: 'Enter your work email or your organisation’s sign-in domain.',
    zh: '请输入工作邮箱或组织的登录域名。',
  },
  'auth.failure.NETWORK': {
    en: 'The sign-in service cannot be reached. Check your network or proxy, then try again.',
    zh: '无法连接登录服务。请检查网络或代理设置后重试。',
  },
  'auth.failure.SERVER_ERROR': {
    en: 'The sign-in service has a problem. Try again in a moment.',
    zh: '登录服务出现问题，请稍后重试。',
  },
  'auth.failure.MALFORMED_RESPONSE': {
    en: 'The sign-in service sent an unexpected response. If your network asks for a login of its own, do that first, then try again.',
    zh: '登录服务返回了无法识别的内容。如果当前网络需要先认证，请完成认证后重试。',
  },
  'auth.failure.UNAUTHORIZED': {
    en: 'You are not signed in any more. Sign in again.',
    zh: '您已不再处于登录状态，请重新登录。',
  },
  'auth.failure.REAUTH_REQUIRED': {
    en: 'This needs you to sign in again.',
    zh: '此操作需要您重新登录。',
  },
  'auth.failure.INVALID_PAT': {
    en: 'There is no access token. Add one, then try again.',
    zh: '缺少访问令牌，请填写后重试。',
  },
  'auth.failure.IDENTITY_SELECTION_REQUIRED': {
    en: 'Your account has changed meanwhile. Choose who you work as, then try again.',
    zh: '您的账号已发生变化。请选择要使用的身份后重试。',
  },
  'auth.failure.IDENTITY_MISMATCH': {
    en: 'The sign-in service answered for another account. Nothing was changed. Try again.',
    zh: '登录服务返回了另一个账号，未做任何更改，请重试。',
  },
  'auth.failure.INVALID_GRANT': {
    en: 'This sign-in was used or has expired. Start again.',
    zh: '此次登录已使用或已过期，请重新开始。',
  },
  'auth.failure.LOGIN_CANCELLED': {
    en: 'Signing in was not finished. Start again whenever you like.',
    zh: '登录未完成，您可以随时重新开始。',
  },
  'auth.failure.AUTH_STORAGE_FAILED': {
    en: 'Your sign-in could not be stored. Make room on the disk or check its permissions, then try again.',
    zh: '无法保存登录信息。请释放磁盘空间或检查权限后重试。',
  },
  'auth.failure.IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE': {
    en: 'Your sign-in could not be encrypted. Unlock the keyring of your system, then try again.',
    zh: '无法加密登录信息。请解锁系统密钥环后重试。',
  },
  'auth.failure.AUTH_CREDENTIAL_DELETE_FAILED': {
    en: 'You are signed out, but the stored sign-in is still on this computer. Check the permissions of the data folder.',
    zh: '您已退出，但登录信息仍保存在此电脑上。请检查数据文件夹的权限。',
  },
  'auth.failure.unknown': {
    en: 'Signing in did not work. Try again.',
    zh: '登录未成功，请重试。',
  },
} satisfies Texts;
