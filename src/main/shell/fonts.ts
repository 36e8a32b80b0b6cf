import { execFile } from 'node:child_process';
import process from 'node:process';
import { promisify } from 'node:util';
import { windowsProgram } from '#shared/shells';
import { record, trimmed } from '#shared/values';

const MIB = 1024 * 1024;
const CACHE_MS = 60_000;
const LIMITS = { maxBuffer: 10 * MIB };

/** What a program of the system writes. Fails as the program does. */
export type OutputOf = (
  program: string,
  args: string[],
  limits: { maxBuffer: number; timeout?: number },
) => Promise<string>;

const outputOf: OutputOf = async (program, args, limits) => {
  const { stdout } = await promisify(execFile)(program, args, { ...limits, windowsHide: true });
  return stdout;
};

const linesOf = (text: string) => text.split('\n').flatMap((line) => line.trim() || []);

const MAC_SCRIPT =
  "ObjC.import('CoreText');" +
  'ObjC.deepUnwrap(ObjC.castRefToObject($.CTFontManagerCopyAvailableFontFamilyNames()))' +
  ".join('\\n')";

async function darwinFontFamilies(run: OutputOf): Promise<string[]> {
  const limits = { maxBuffer: 8 * MIB, timeout: 15_000 };
  const names = await run('osascript', ['-l', 'JavaScript', '-e', MAC_SCRIPT], limits)
    .then(linesOf)
    .catch(() => []);
  if (names.length > 0) return names;
  const report = await run('system_profiler', ['SPFontsDataType', '-json'], {
    maxBuffer: 64 * MIB,
  });
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  return listOf(record(JSON.parse(report))?.SPFontsDataType)
    .flatMap((font) => listOf(record(font)?.typefaces))
    .flatMap((typeface) => trimmed(record(typeface)?.family) ?? []);
}

/** Chinese families are known by their Chinese names. */
const WINDOWS_SCRIPT = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
Add-Type -AssemblyName PresentationCore
$chinese = [Windows.Markup.XmlLanguage]::GetLanguage('zh-cn')
$english = [Windows.Markup.XmlLanguage]::GetLanguage('en-us')
foreach ($family in [Windows.Media.Fonts]::SystemFontFamilies) {
  $names = $family.FamilyNames
  if ($names.ContainsKey($chinese)) { $names[$chinese] } else { $names[$english] }
}`;

async function win32FontFamilies(run: OutputOf): Promise<string[]> {
  const script = Buffer.from(WINDOWS_SCRIPT, 'utf16le').toString('base64');
  const program = windowsProgram('powershell.exe', process.env);
  return linesOf(await run(program, ['-NoProfile', '-EncodedCommand', script], LIMITS));
}

async function linuxFontFamilies(run: OutputOf): Promise<string[]> {
  return linesOf(await run('fc-list', ['-f', '%{family[0]}\n'], LIMITS));
}

const FONT_FAMILIES: Partial<Record<string, (run: OutputOf) => Promise<string[]>>> = {
  darwin: darwinFontFamilies,
  win32: win32FontFamilies,
  linux: linuxFontFamilies,
};

/** Some names carry marks for the direction of writing, which no style sheet would match. */
const DIRECTION_MARKS = /[\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;

/** The families that a user can choose from, in alphabetical order. */
export async function listInstalledFonts(
  platform: string = process.platform,
  run: OutputOf = outputOf,
): Promise<string[]> {
  const names = (await FONT_FAMILIES[platform]?.(run)) ?? [];
  const plain = names.map((name) => name.replace(DIRECTION_MARKS, '').trim());
  // The system keeps those with a point for itself.
  const offered = new Set(plain.filter((name) => name && !name.startsWith('.')));
  return [...offered].sort((left, right) => left.localeCompare(right));
}

/** Lists them at most once a minute. A list that can't be had is empty. */
export function createFontList(list: () => Promise<string[]> = listInstalledFonts) {
  let kept: { at: number; names: Promise<string[]> } | undefined;
  return (): Promise<string[]> => {
    const now = Date.now();
    if (!kept || now - kept.at >= CACHE_MS) kept = { at: now, names: list().catch(() => []) };
    return kept.names;
  };
}
