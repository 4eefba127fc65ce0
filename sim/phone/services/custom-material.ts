/*
 * Keeps the user's materials in one stored list, where the page looks them up, adds, merges and
 * deletes them. Lookups by material id go through indexOf, which compares ids as text, and writes
 * go through store.change. An unknown id gives null or false and leaves the list as it is.
 */
import type { NativeService, PhoneContext } from '../service';

interface Material {
  id?: number;
  materialId?: number | string;
  productId?: number | string;
  updateAt?: number;
  useTime?: number;
}

/** The user's own materials. */
export function customMaterial(phone: PhoneContext): NativeService {
  const store = phone.store<Material[]>('custom-material', []);
  // A material without a materialId goes by its id, so { id: 7 } is found under 7 as well as '7'.
  const idOf = (material: Material) => String(material.materialId ?? material.id);
  const indexOf = (id: unknown) => store.data.findIndex((material) => idOf(material) === String(id));

  function update(material: Material): boolean {
    const index = indexOf(idOf(material));
    if (index < 0) return false;
    store.change((all) => Object.assign(all[index]!, material));
    return true;
  }

  return {
    getAllOfficeMaterialIdAndUpdateAt: () =>
      store.data.map((material) => ({ materialId: idOf(material), updateAt: material.updateAt })),
    getMaterialByMaterialId: ([id]: [unknown]) => store.data[indexOf(id)] ?? null,
    getMaterialByProductId: ([productId]: [unknown]) =>
      store.data.filter((material) => String(material.productId) === String(productId)),
    addMaterial: ([material]: [Material]) => store.change((all) => all.push(material)) > 0,
    updateMaterial: ([material]: [Material]) => update(material),
    updateUseTime: ([id]: [string]) => update({ materialId: id, useTime: Date.now() }),
    deleteMaterial: ([id]: [unknown]) => {
      const index = indexOf(id);
      // The index is checked first because splice(-1, 1) would delete the last material.
      return index >= 0 && store.change((all) => all.splice(index, 1)).length > 0;
    },
    deleteAllMaterial: () => {
      store.change((all) => all.splice(0));
      return true;
    },
  };
}
