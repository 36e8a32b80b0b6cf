import { textsIn } from '#shared/translations';

const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => ESCAPES[sign] ?? sign);

/** The page on which a sign-in ends in the browser. It may quote a service, and so runs nothing. */
export function renderSignInPage(
  locale: Parameters<typeof textsIn>[0],
  isSignedIn: boolean,
  message?: string,
): string {
  const { text } = textsIn(locale);
  const heading = text(isSignedIn ? 'mcp.signIn.done' : 'mcp.signIn.failed');
  const advice = text(isSignedIn ? 'mcp.signIn.goBack' : 'mcp.signIn.tryAgain');
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${escapeHtml(heading)}</title>
<style>
  :root { color-scheme: light dark }
  body { min-height: 90vh; margin: 0; display: grid; place-content: center; text-align: center;
    font: 16px/1.5 system-ui, sans-serif; padding: 0 24px }
  h1 { font-size: 22px; font-weight: 600; margin: 0 0 8px }
  p { margin: 0; max-width: 46ch; overflow-wrap: anywhere; opacity: .75 }
  p + p { margin-top: 16px; font-size: 14px }
</style>
<h1>${escapeHtml(heading)}</h1>
<p>${escapeHtml(advice)}</p>
${message ? `<p>${escapeHtml(message)}</p>` : ''}
</html>`;
}
