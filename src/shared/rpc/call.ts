/** Any table of methods: each name with the function of its parameters and result. */
export type MethodTable<Methods> = { [Name in keyof Methods]: (params: never) => unknown };

export type Params<Methods extends MethodTable<Methods>, Name extends keyof Methods> = Parameters<
  Methods[Name]
>[0];

export type Result<Methods extends MethodTable<Methods>, Name extends keyof Methods> = ReturnType<
  Methods[Name]
>;

/** The parameters may be left out where the method needs none. */
export type CallArguments<Methods extends MethodTable<Methods>, Name extends keyof Methods> =
  undefined extends Params<Methods, Name>
    ? [params?: Params<Methods, Name>, timeoutMs?: number]
    : [params: Params<Methods, Name>, timeoutMs?: number];

/** Calls a child process by method name, with the arguments and the answer of that method. */
export type Call<Methods extends MethodTable<Methods>> = <Name extends keyof Methods & string>(
  method: Name,
  ...args: CallArguments<Methods, Name>
) => Promise<Result<Methods, Name>>;

/** One request a line: JSON-RPC 2.0. */
export interface RpcRequest {
  jsonrpc: '2.0';
  id: string;
  method: string;
  params: unknown;
}

/** One of the notifications of a table, as the arguments of a handler: its name and its content. */
export type Notification<Notifications> = {
  [Name in keyof Notifications]: [method: Name, params: Notifications[Name]];
}[keyof Notifications];

export type NotificationHandler<Notifications> = (
  ...notification: Notification<Notifications>
) => void;
