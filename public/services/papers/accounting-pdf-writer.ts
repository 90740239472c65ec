import { publish } from '../../shared/publish.ts';

/** The PDF writer is large: it comes when the first document asks for it. */
const load = () => import('./accounting-pdf.ts');

export const installAccountingPdf = () =>
  publish('ZarlenAccountingPdf', {
    load: async () => void (await load()),
    render: async (model) => (await load()).renderAccountingPdf(model),
  });
