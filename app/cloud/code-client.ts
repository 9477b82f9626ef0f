/** One-time codes by mail, where the service sends any. */
import { type CloudReply, replyOf } from './reply.ts';
import type { Transport } from './transport.ts';

interface CodeSent {
  /** Without one, the service has not taken the request. */
  verificationId?: string;
  isExistingUser?: boolean;
}

export interface CodeClient {
  sendOtp(request: { email: string }): Promise<CloudReply<CodeSent>>;
  verifyOtp(request: CodeSent & { email: string; token: string }): Promise<CloudReply<object>>;
}

export function codeClient(send: Transport): CodeClient {
  const post = <T>(path: string, request: object): Promise<CloudReply<T>> =>
    replyOf(async () =>
      JSON.parse((await send(path, { method: 'POST', body: JSON.stringify(request) })).text),
    );
  return {
    sendOtp: (request) => post<CodeSent>('auth/otp', request),
    verifyOtp: (request) => post<object>('auth/verify', request),
  };
}
