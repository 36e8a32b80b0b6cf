import { realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import process from 'node:process';

export type Environment = Readonly<Record<string, string | undefined>>;

/** The computer as far as it matters where programs lie. Every member has its own as a default. */
export interface Computer {
  platform?: string;
  env?: Environment;
  home?: string;
  files?: {
    /** Follows links; false for everything that cannot be read. */
    isFile(path: string): boolean;
    /** Without links; the path itself where there is nothing. */
    realpath(path: string): string;
  };
}

const DEFAULT_WIN_PATHEXT = '.COM;.EXE;.BAT;.CMD;.VBS;.JS;.WS;.MSC';

const defaultFs = {
  isFile: (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false,
  realpath: (path: string) => realpathSync(path),
};

/** Wraps the file system: a file that can't be read counts as missing. */
function careful(files: NonNullable<Computer['files']>): NonNullable<Computer['files']> {
  const attempt = <Result>(look: () => Result, otherwise: Result) => {
    try {
      return look();
    } catch {
      return otherwise;
    }
  };
  return {
    isFile: (path) => attempt(() => files.isFile(path), false),
    realpath: (path) => attempt(() => files.realpath(path), path),
  };
}

/** Finds programs on PATH, and Node.js and uv also where their installers put them. */
export class Programs {
  readonly isWindows: boolean;
  readonly rules: typeof posix;
  readonly isFile: (path: string) => boolean;
  readonly realpath: (path: string) => string;
  readonly #env: Environment;
  readonly #home: string;

  constructor(computer: Computer = {}) {
    const { platform = process.platform, env = process.env, home = homedir() } = computer;
    const files = careful(computer.files ?? defaultFs);
    this.isWindows = platform === 'win32';
    this.rules = this.isWindows ? win32 : posix;
    this.isFile = files.isFile;
    this.realpath = files.realpath;
    this.#env = env;
    this.#home = home;
  }

  /** A variable that has a value. Windows knows it by any spelling. */
  hostValue(name: string): string | undefined {
    if (this.#env[name] || !this.isWindows) return this.#env[name] || undefined;
    const wanted = name.toLowerCase();
    const found = Object.keys(this.#env).find((key) => key.toLowerCase() === wanted);
    return (found && this.#env[found]) || undefined;
  }

  firstFile(paths: string[]): string | undefined {
    return paths.find((path) => this.isFile(path));
  }

  /** The first folder of PATH that has the program decides. */
  lookOnPath(name: string): string | undefined {
    const path = this.hostValue('PATH') ?? this.hostValue('Path') ?? '';
    // A folder that hangs on the working one could belong to anybody.
    const folders = path
      .split(this.rules.delimiter)
      .filter((entry) => this.rules.isAbsolute(entry));
    const files = this.#pathextList().map((extension) => name + extension);
    return this.firstFile(
      folders.flatMap((folder) => files.map((file) => this.rules.join(folder, file))),
    );
  }

  discoverNodeExecutable(): string | undefined {
    return this.lookOnPath('node') ?? this.firstFile(this.#nodePlaces());
  }

  discoverUvExecutable(): string | undefined {
    return this.lookOnPath('uv') ?? this.firstFile(this.#uvPlaces());
  }

  /** Another program in the same folder. */
  siblingTool(program: string, name: string): string | undefined {
    const names = this.isWindows ? [`${name}.exe`, `${name}.cmd`, name] : [name, `${name}.exe`];
    const folder = this.rules.dirname(program);
    return this.firstFile(names.map((file) => this.rules.join(folder, file)));
  }

  /** The script behind "npm" or "npx", which Node.js can run without a command shell. */
  npmCliFromNode(node: string, name: string): string | undefined {
    const folder = this.rules.dirname(node);
    return this.firstFile(
      ['node_modules', '../lib/node_modules', '../node_modules'].map((modules) =>
        this.rules.join(folder, modules, 'npm', 'bin', `${name}-cli.js`),
      ),
    );
  }

  /** A bare name is tried after those with an extension. */
  #pathextList(): string[] {
    if (!this.isWindows) return [''];
    const known = (this.hostValue('PATHEXT') ?? DEFAULT_WIN_PATHEXT).split(';');
    const extensions = known.map((extension) => extension.trim()).filter(Boolean);
    const spellings = extensions.flatMap((extension) => [
      extension.toLowerCase(),
      extension,
      extension.toUpperCase(),
    ]);
    return [...new Set([...spellings, ''])];
  }

  #atHome(...parts: string[]): string {
    return this.rules.join(this.#home, ...parts);
  }

  #nodePlaces(): string[] {
    const { join } = this.rules;
    const fnm = [
      this.hostValue('FNM_DIR'),
      join(this.hostValue('LOCALAPPDATA') ?? this.#atHome('AppData', 'Local'), 'fnm'),
      this.#atHome('.fnm'),
      join(this.hostValue('XDG_DATA_HOME') ?? this.#atHome('.local', 'share'), 'fnm'),
      this.#atHome('Library', 'Application Support', 'fnm'),
    ].filter((folder) => folder !== undefined);
    const inFnm = this.isWindows
      ? ['installation/node.exe', 'node.exe', 'installation/bin/node.exe']
      : ['installation/bin/node', 'bin/node', 'installation/node'];
    const volta = join(this.hostValue('VOLTA_HOME') ?? this.#atHome('.volta'), 'bin');
    const nvm = this.hostValue('NVM_SYMLINK');
    const programFiles = this.hostValue('ProgramFiles') ?? 'C:\\Program Files';
    return [
      ...fnm.flatMap((folder) => {
        const version = this.realpath(join(folder, 'aliases', 'default'));
        return inFnm.map((file) => join(version, file));
      }),
      ...(this.isWindows
        ? [
            ...(nvm ? [join(nvm, 'node.exe')] : []),
            join(programFiles, 'nodejs', 'node.exe'),
            join(volta, 'node.exe'),
          ]
        : [
            join(volta, 'node'),
            this.#atHome('.local/share/fnm/aliases/default/bin/node'),
            '/opt/homebrew/bin/node',
            '/usr/local/bin/node',
          ]),
    ];
  }

  #uvPlaces(): string[] {
    const cargo = this.rules.join(this.hostValue('CARGO_HOME') ?? this.#atHome('.cargo'), 'bin');
    return this.isWindows
      ? [
          this.#atHome('.local', 'bin', 'uv.exe'),
          this.rules.join(cargo, 'uv.exe'),
          this.#atHome('AppData', 'Roaming', 'uv', 'uv.exe'),
        ]
      : [
          this.#atHome('.local/bin/uv'),
          this.rules.join(cargo, 'uv'),
          '/opt/homebrew/bin/uv',
          '/usr/local/bin/uv',
        ];
  }
}
