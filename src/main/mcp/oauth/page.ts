/*
 * Builds the complete HTML document that ends a sign-in, for success and failure alike. The mark,
 * heading text and colour follow `isSignedIn`, while the paragraph shows `message`, or a
 * translated text when it is left out. Heading and paragraph go through `escapeHtml` before they
 * enter the markup.
 */
import { textsIn } from '#shared/translations';
import { escapeHtml } from '#shared/values';

/** The page on which a sign-in ends in the browser. It may quote a service, and so runs nothing. */
export function renderSignInPage(
  locale: Parameters<typeof textsIn>[0],
  isSignedIn: boolean,
  message?: string,
): string {
  const { text } = textsIn(locale);
  const heading = escapeHtml(
    isSignedIn ? `✓ ${text('mcp.signIn.done')}` : `✕ ${text('mcp.signIn.failed')}`,
  );
  // `default-src 'none'` blocks scripts, images and requests; inline styles are let through
  // because the style element below needs them.
  return `<!doctype html>
<html lang="${locale}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${heading}</title>
<style>
  body { min-height: 100vh; box-sizing: border-box; margin: 0; padding: 24px; display: grid;
    place-content: center; color-scheme: dark; background: #14161a; color: #c9ced6;
    font: 16px/1.5 system-ui, sans-serif }
  main { max-width: 46ch; padding: 32px 40px; text-align: center; overflow-wrap: anywhere;
    border: 1px solid #2c3038; border-radius: 12px; background: #1c1f25 }
  h1 { margin: 0 0 8px; font-size: 22px; font-weight: 600; color: ${isSignedIn ? '#4ade80' : '#f87171'} }
  p { margin: 0 }
</style>
<main>
<h1>${heading}</h1>
<p>${escapeHtml(message ?? text('mcp.signIn.goBack'))}</p>
</main>
</html>`;
}
