export { type BrowserHost, createBrowserHost } from './host.ts';
export { createBrowserPreviewTool } from './preview-tool.ts';
export { registerBrowserIpc } from './requests.ts';
