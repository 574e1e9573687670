import type { Texts } from '../texts.ts';

export const artifactSpaceTexts = {
  'artifactSpace.title': { en: 'Files', zh: '文件' },

  'artifactSpace.switchedOff': {
    en: 'The file library is switched off for this account.',
    zh: '此账号未启用文件库。',
  },
  'artifactSpace.intro': {
    en: 'What your tasks have made, and the files that you have uploaded.',
    zh: '任务生成的文件和您上传的文件。',
  },
  'artifactSpace.tab.mine': { en: 'My files', zh: '我的文件' },
  'artifactSpace.tab.favorites': { en: 'Favourites', zh: '收藏' },
  'artifactSpace.tab.creative': { en: 'Creations', zh: '创作' },
  'artifactSpace.search': { en: 'Search by name', zh: '按名称搜索' },
  'artifactSpace.refresh': { en: 'Refresh', zh: '刷新' },
  'artifactSpace.back': { en: 'All files', zh: '全部文件' },
  'artifactSpace.category': { en: 'Type', zh: '类型' },
  'artifactSpace.category.all': { en: 'All types', zh: '全部类型' },
  'artifactSpace.category.document': { en: 'Documents', zh: '文档' },
  'artifactSpace.category.spreadsheet': { en: 'Spreadsheets', zh: '表格' },
  'artifactSpace.category.presentation': { en: 'Presentations', zh: '演示文稿' },
  'artifactSpace.category.image': { en: 'Pictures', zh: '图片' },
  'artifactSpace.category.video': { en: 'Videos', zh: '视频' },
  'artifactSpace.category.web': { en: 'Web pages', zh: '网页' },
  'artifactSpace.category.code': { en: 'Code', zh: '代码' },
  'artifactSpace.category.application': { en: 'Applications', zh: '应用' },
  'artifactSpace.category.other': { en: 'Other', zh: '其他' },
  'artifactSpace.order': { en: 'Sort by', zh: '排序方式' },
  'artifactSpace.order.newest': { en: 'Newest first', zh: '最新优先' },
  'artifactSpace.order.oldest': { en: 'Oldest first', zh: '最早优先' },
  'artifactSpace.order.recent': { en: 'Recently opened', zh: '最近打开' },
  'artifactSpace.order.largest': { en: 'Largest first', zh: '最大优先' },
  'artifactSpace.empty': { en: 'No files yet', zh: '暂无文件' },
  'artifactSpace.empty.text': {
    en: 'The files that your tasks create, and those that you upload, appear here.',
    zh: '任务生成的文件和您上传的文件会显示在这里。',
  },
  'artifactSpace.noFavorites': { en: 'No favourites yet', zh: '暂无收藏' },
  'artifactSpace.noFavorites.text': {
    en: 'Click the star beside a file to find it here.',
    zh: '点击文件旁的星标，即可在这里找到它。',
  },
  'artifactSpace.noMatch': { en: 'No files match', zh: '没有匹配的文件' },
  'artifactSpace.cloudUnavailable': {
    en: 'Uploaded files cannot be loaded. Only the files on this computer are shown.',
    zh: '无法加载已上传的文件，目前仅显示本机文件。',
  },
  'artifactSpace.onComputer': { en: 'On this computer', zh: '本机' },
  'artifactSpace.online': { en: 'Online', zh: '在线' },
  'artifactSpace.inCloud': { en: 'In your account', zh: '在您的账户中' },
  'artifactSpace.select': { en: 'Select {name}', zh: '选择 {name}' },
  'artifactSpace.selection': { en: 'Selected files', zh: '已选文件' },
  'artifactSpace.selected': { en: '{count} selected', zh: '已选择 {count} 项' },
  'artifactSpace.clearSelection': { en: 'Clear selection', zh: '取消选择' },
  'artifactSpace.actions': { en: 'Actions for {name}', zh: '{name} 的操作' },
  'artifactSpace.favorite': { en: 'Add to favourites', zh: '添加到收藏' },
  'artifactSpace.unfavorite': { en: 'Remove from favourites', zh: '取消收藏' },
  'artifactSpace.openSource': { en: 'Go to task', zh: '前往任务' },
  'artifactSpace.openLink': { en: 'Open in browser', zh: '在浏览器中打开' },
  'artifactSpace.sourceDeleted': {
    en: 'The task that made this file has been deleted.',
    zh: '生成此文件的任务已被删除。',
  },
  'artifactSpace.previewTooLarge': {
    en: 'This file is too large to preview. Download it to open it.',
    zh: '文件过大，无法预览。请下载后打开。',
  },
  'artifactSpace.newTask': { en: 'Use in a new task', zh: '用于新任务' },
  'artifactSpace.askPlaceholder': {
    en: 'Ask about this file, or say what to change',
    zh: '就此文件提问，或说明要修改的内容',
  },
  'artifactSpace.taskSelectionEmpty': {
    en: 'None of the selected items can be attached to a task.',
    zh: '所选内容均无法添加到任务。',
  },
  'artifactSpace.taskSkipped': {
    en: {
      one: '{count} item cannot be attached and will be left out.',
      other: '{count} items cannot be attached and will be left out.',
    },
    zh: '{count} 项无法添加，将被跳过。',
  },
  'artifactSpace.prepareFailed': {
    en: 'The files could not be attached. Check that they still exist, then try again.',
    zh: '无法添加文件。请确认文件仍然存在后重试。',
  },
  'artifactSpace.share': { en: 'Share', zh: '分享' },
  'artifactSpace.noShareLink': {
    en: 'This file has no share link. Download it to send a copy.',
    zh: '此文件没有分享链接。您可以下载后发送副本。',
  },
  'artifactSpace.download': { en: 'Download', zh: '下载' },
  'artifactSpace.chooseFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'artifactSpace.downloaded': {
    en: { one: '{count} file downloaded', other: '{count} files downloaded' },
    zh: '已下载 {count} 个文件',
  },
  'artifactSpace.downloadLocalSkippedCount': {
    en: {
      one: '{count} file is already on this computer',
      other: '{count} files are already on this computer',
    },
    zh: '{count} 个文件已在本机',
  },
  'artifactSpace.downloadLocalUnavailableCount': {
    en: { one: '{count} local file is missing', other: '{count} local files are missing' },
    zh: '{count} 个本机文件已不存在',
  },
  'artifactSpace.downloadSkippedCount': {
    en: { one: '{count} item cannot be downloaded', other: '{count} items cannot be downloaded' },
    zh: '{count} 项无法下载',
  },
  'artifactSpace.downloadSkippedSeparator': { en: '; ', zh: '；' },
  'artifactSpace.remove': { en: 'Delete', zh: '删除' },
  'artifactSpace.removal.title': {
    en: { one: 'Delete {count} item?', other: 'Delete {count} items?' },
    zh: '删除 {count} 项？',
  },
  'artifactSpace.removal.localWarning': {
    en: 'Files on this computer are moved from their folders to the system trash. Uploaded files are deleted for good.',
    zh: '本机文件会从所在文件夹移到系统回收站，已上传的文件将被永久删除。',
  },
  'artifactSpace.uploadStarted': { en: 'Uploading {name}', zh: '正在上传 {name}' },
  'artifactSpace.showUploads': { en: 'Show progress', zh: '查看进度' },
  'artifactSpace.removal.cloudWarning': { en: 'This cannot be undone.', zh: '此操作无法撤销。' },
  'artifactSpace.removal.succeeded': {
    en: { one: '{count} item deleted', other: '{count} items deleted' },
    zh: '已删除 {count} 项',
  },
  'artifactSpace.removal.pending': {
    en: '{succeeded} deleted, {pending} still being deleted',
    zh: '已删除 {succeeded} 项，{pending} 项正在删除',
  },
  'artifactSpace.removal.partiallySucceeded': {
    en: '{succeeded} deleted, {failed} failed',
    zh: '已删除 {succeeded} 项，{failed} 项失败',
  },
  'artifactSpace.removal.pendingWithFailures': {
    en: '{succeeded} deleted, {pending} still being deleted, {failed} failed',
    zh: '已删除 {succeeded} 项，{pending} 项正在删除，{failed} 项失败',
  },
  'artifactSpace.removal.failureDetail': { en: '{name}: {reason}', zh: '{name}：{reason}' },
  'artifactSpace.removal.fileInUse': {
    en: 'Another program is using the file. Close it and try again.',
    zh: '文件正被其他程序使用，请关闭后重试。',
  },
  'artifactSpace.removal.forbidden': {
    en: 'You do not have permission to do this.',
    zh: '您没有执行此操作的权限。',
  },
  'artifactSpace.removal.unavailable': { en: 'The file no longer exists.', zh: '文件已不存在。' },
  'artifactSpace.removal.conflict': {
    en: 'The file has changed. Refresh and try again.',
    zh: '文件已变化，请刷新后重试。',
  },
  'artifactSpace.removal.timeout': {
    en: 'The server did not answer in time. Try again.',
    zh: '服务器响应超时，请重试。',
  },
  'artifactSpace.upload': { en: 'Upload', zh: '上传' },
  'artifactSpace.uploadCopy': {
    en: 'Upload a copy to your account',
    zh: '将副本上传到您的账户',
  },
  'artifactSpace.upload.drop': { en: 'Drop to upload', zh: '松开以上传' },
  'artifactSpace.upload.list': { en: 'Uploads', zh: '上传任务' },
  'artifactSpace.upload.cancel': { en: 'Cancel the upload', zh: '取消上传' },
  'artifactSpace.upload.completed': {
    en: { one: '{count} file uploaded', other: '{count} files uploaded' },
    zh: '已上传 {count} 个文件',
  },
  'artifactSpace.upload.failed': {
    en: { one: '{count} upload failed', other: '{count} uploads failed' },
    zh: '{count} 个文件上传失败',
  },
  'artifactSpace.upload.error.uncertain': {
    en: 'It is not known whether the file arrived. Try again to check.',
    zh: '无法确认文件是否已上传，请重试以确认。',
  },
  'artifactSpace.upload.error.changed': {
    en: 'The file has changed. Upload it again.',
    zh: '文件已变化，请重新上传。',
  },
  'artifactSpace.upload.error.tooLarge': { en: 'The file is too large.', zh: '文件过大。' },
  'artifactSpace.upload.error.storageFull': { en: 'The storage is full.', zh: '存储空间已满。' },
  'artifactSpace.upload.error.unavailable': {
    en: 'The file no longer exists.',
    zh: '文件已不存在。',
  },
  'artifactSpace.upload.error.forbidden': {
    en: 'You do not have permission to upload this file.',
    zh: '您没有上传此文件的权限。',
  },
  'artifactSpace.upload.error.network': {
    en: 'The server could not be reached.',
    zh: '无法连接服务器。',
  },
  'artifactSpace.upload.error.unknown': { en: 'The upload failed.', zh: '上传失败。' },
  'artifactSpace.creations.open': { en: 'Open the canvas', zh: '打开画布' },
  'artifactSpace.creations.empty': { en: 'No creations yet', zh: '暂无创作' },
  'artifactSpace.creations.authRequired': {
    en: 'Sign in again to see your creations.',
    zh: '请重新登录以查看创作。',
  },
  'artifactSpace.creations.forbidden': {
    en: 'Your account has no access to creations.',
    zh: '您的账号无权访问创作。',
  },
  'artifactSpace.creations.disabled': {
    en: 'Creations are switched off for this account.',
    zh: '此账号未启用创作功能。',
  },
  'artifactSpace.creations.busy': {
    en: 'The service is busy. Try again in {seconds} s.',
    zh: '服务繁忙，请在 {seconds} 秒后重试。',
  },
  'artifactSpace.creations.failed': {
    en: 'The canvas service could not be reached. Try again.',
    zh: '无法连接画布服务，请重试。',
  },
  'artifactSpace.creations.downloadFailed': {
    en: 'The download failed. Try again.',
    zh: '下载失败，请重试。',
  },
  'artifactSpace.creations.downloadExpired': {
    en: 'This creation has expired.',
    zh: '此创作已过期。',
  },
  'artifactSpace.creations.deleteUnknown': {
    en: 'It is not known whether everything was deleted. Check the list.',
    zh: '无法确认是否已全部删除，请检查列表。',
  },
  'artifactSpace.creations.deletePartial': {
    en: 'Some creations could not be deleted.',
    zh: '部分创作删除失败。',
  },
  'artifacts.uploadResultUnverifiable': {
    en: 'The result of the upload could not be verified.',
    zh: '无法验证上传结果。',
  },
  'artifacts.uploadResultMismatch': {
    en: 'The stored file is not the one that was uploaded.',
    zh: '存储的文件与上传的文件不一致。',
  },
  'artifacts.replaceResultUnverifiable': {
    en: 'The result of the replacement could not be verified.',
    zh: '无法验证替换结果。',
  },
} satisfies Texts;
