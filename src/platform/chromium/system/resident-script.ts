import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Event } from '#platform';
import { Emitter } from '../../support/emitter.ts';
import { automationArguments } from './osascript.ts';
import { powershellCommand } from './powershell.ts';

/** A script that stays, exchanges JSON lines with us and ends when its input does. */
export interface ResidentScript {
  send(message: unknown): void;
  readonly onMessage: Event<Record<string, unknown>>;
  readonly onEnd: Event;
  end(): void;
}

function start(program: string, args: readonly string[]): ResidentScript {
  const message = new Emitter<Record<string, unknown>>();
  const ended = new Emitter();
  const child = spawn(program, args, { windowsHide: true, stdio: ['pipe', 'pipe', 'ignore'] });
  let isOver = false;
  const finish = () => {
    if (isOver) return;
    isOver = true;
    ended.emit();
  };
  child.on('error', finish);
  child.on('close', finish);
  child.stdin.on('error', () => {});
  createInterface({ input: child.stdout }).on('line', (line) => {
    try {
      message.emit(JSON.parse(line));
    } catch {
      // Something that the system itself printed.
    }
  });
  return {
    send: (sent) => child.stdin.write(`${JSON.stringify(sent)}\n`),
    onMessage: message.event,
    onEnd: ended.event,
    end: () => child.stdin.end(),
  };
}

/**
 * Windows: `script` shows things in its own message loop. It defines `Receive($message)`, may call
 * `Send @{…}`, and needs to say nothing about how it ends.
 */
export function residentPowershell(script: string): ResidentScript {
  const { program, args } = powershellCommand(`
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
function Send($message) { [Console]::Out.WriteLine((ConvertTo-Json $message -Compress)) }
${script}
$script:line = $reader.ReadLineAsync()
$timer = New-Object System.Windows.Forms.Timer
$timer.Interval = 50
$timer.add_Tick({
  while ($script:line.IsCompleted) {
    $text = $script:line.Result
    if ($null -eq $text) { [System.Windows.Forms.Application]::ExitThread(); return }
    Receive (ConvertFrom-Json $text)
    $script:line = $reader.ReadLineAsync()
  }
})
$timer.Start()
[System.Windows.Forms.Application]::Run()
if ($icon) { $icon.Dispose() }`);
  return start(program, args);
}

/**
 * macOS: `script` shows things in the application's run loop. It defines `receive(message)` and may
 * call `send({…})`.
 */
export function residentAutomation(script: string): ResidentScript {
  const frame = `
ObjC.import('Cocoa');
// Before there is an application, nothing can be shown.
const application = $.NSApplication.sharedApplication;
application.setActivationPolicy(1);
const input = $.NSFileHandle.fileHandleWithStandardInput;
const output = $.NSFileHandle.fileHandleWithStandardOutput;
const textOf = (data) => ObjC.unwrap($.NSString.alloc.initWithDataEncoding(data, 4)) || '';
function send(message) {
  output.writeData($(JSON.stringify(message) + '\\n').dataUsingEncoding(4));
}
${script}
let rest = $.NSMutableData.data;
ObjC.registerSubclass({
  name: 'TessaryLines',
  methods: {
    'heard:': {
      types: ['void', ['id']],
      implementation(notification) {
        const data = notification.userInfo.objectForKey('NSFileHandleNotificationDataItem');
        if (data.length == 0) return $.NSApplication.sharedApplication.terminate(null);
        rest.appendData(data);
        const text = textOf(rest);
        const end = text.lastIndexOf('\\n');
        if (end >= 0) {
          const tail = $(text.slice(end + 1)).dataUsingEncoding(4);
          rest = $.NSMutableData.dataWithData(tail);
          for (const line of text.slice(0, end).split('\\n')) receive(JSON.parse(line));
        }
        input.readInBackgroundAndNotify;
      },
    },
  },
});
function run() {
  const lines = $.TessaryLines.alloc.init;
  $.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(
    lines, 'heard:', 'NSFileHandleReadCompletionNotification', input);
  input.readInBackgroundAndNotify;
  application.run;
}`;
  return start('osascript', automationArguments(frame, null));
}
