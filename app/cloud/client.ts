/** The client of the data service: its tables, one-time codes and the language model. */
import { type CodeClient, codeClient } from './code-client.ts';
import { type ModelClient, modelClient } from './model-client.ts';
import { TableClient } from './table-client.ts';
import type { TableName } from './tables.ts';
import { type CloudClientConfig, transport } from './transport.ts';

export interface CloudClient {
  /**
   * The table's name settles the type of the client that comes back, so rows of another table
   * don't compile.
   */
  database: { from<N extends TableName>(table: N): TableClient<N> };
  auth: CodeClient;
  llm: ModelClient;
}

export const NimbrelCloud = {
  createNimbrelCloud(config: CloudClientConfig): CloudClient {
    // One transport serves tables, codes and model alike; the model's client is also handed the
    // configuration itself.
    const send = transport(config);
    return {
      database: { from: (table) => new TableClient(send, table) },
      auth: codeClient(send),
      llm: modelClient(config, send),
    };
  },
};
